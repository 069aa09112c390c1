/*
 * Tests the call diagnostics report from its sources through export and clearing, and the filter
 * for what the phone noted. The phone object plays the native module and keeps its events between
 * calls, while the other sources are filled through their own trace functions. As all of them
 * outlive a test, everything is put back and cleared after each one.
 */
import { afterEach, expect, test } from 'vitest';
import { beginCallDiagnostic } from '@/calls/quality/diagnostics';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { provideNativeModule } from '@/native/find-module.memory';
import { beginServerRequestTrace } from '@/net/api/diagnostics/request-trace';
import { files } from '@/platform/files.memory';
import { clearCallDiagnosticsReport, exportCallDiagnosticsReport } from './diagnostics-report';
import { sanitizeReceptionDiagnostics } from './reception-record';

const event = (ageMs: number, more = {}) => ({ ageMs, stage: 'js-delivery', ...more });
const push = {
  ageMs: 5,
  stage: 'push-received',
  originalPriority: 1,
  effectivePriority: 0,
  sentAgeMs: -1,
  idle: false,
};
/**
 * The status is undefined here, so a list without one good event would make the whole result
 * undefined.
 */
const eventsOf = (...events: unknown[]) => sanitizeReceptionDiagnostics({ version: 1, events }, undefined)?.events;

/** What the phone's own module keeps. */
const phone = {
  events: [] as unknown[],
  status: {} as object,
  receptionDiagnostics: async () => ({ version: 1, events: phone.events }),
  notificationStatus: async () => phone.status,
  async clearReceptionDiagnostics() {
    phone.events = [];
  },
};

const readReport = async () => JSON.parse(await exportCallDiagnosticsReport());

afterEach(async () => {
  // The order counts. With the hook still set the clearing could throw, and with the empty module
  // of a test still in place the events of the phone would stay.
  files.beforeWrite = undefined;
  provideNativeModule('RuzeZivuvorIzovera', phone);
  await clearCallDiagnosticsReport();
});

test.each([
  ['who sent it', event(1, { name: 'Anna', peer: 'ab12' }), event(1)],
  ['a push as a whole', { ...push, token: 'secret' }, push],
  ['a push without a member', { ...push, idle: undefined }, undefined],
  ['a push sent in the future', { ...push, sentAgeMs: -2 }, undefined],
  ['a stage of another version', { ageMs: 1, stage: 'message from Anna' }, undefined],
  ['a time that is too long ago', event(172_800_001), undefined],
  ['half a millisecond', event(0.5), undefined],
])('of what the phone noted only what is known to tell nothing about people comes along: %s', (_name, noted, kept) => {
  // The good event behind each case shows that a bad one is dropped alone and doesn't take its
  // neighbour along.
  expect(eventsOf(noted, event(0))).toEqual(kept ? [kept, event(0)] : [event(0)]);
});

test('the latest events come along, as many as there is room for, and the state of the phone in flags', () => {
  const many = Array.from({ length: 300 }, (_, age) => event(age));
  // The ages run from 0 to 299, so 108 to 299 are left. Each event takes about 62 characters of
  // indented JSON, 192 of them some 11,900, so it is the count that cuts here and not the size.
  expect(eventsOf(...many)).toEqual(many.slice(-192));
  // The last 192 are taken before the check, so the bad event uses up a place and no older one
  // moves up.
  expect(eventsOf(...many.slice(0, -1), event(-1))).toHaveLength(191);
  // A push takes about 165 characters, so 192 would need some 31,700. About 99 fit, and here it is
  // the size that cuts.
  const long = eventsOf(...many.map(() => push))!;
  expect(long.length).toBeLessThan(192);
  expect(JSON.stringify({ version: 1, events: long }, undefined, 2).length).toBeLessThanOrEqual(16_384);
  // A version that isn't known costs the events but not the flags. A flag that is false is kept,
  // one that isn't on the list is dropped.
  expect(sanitizeReceptionDiagnostics({ version: 2, events: many }, { permission: false, running: true })).toEqual({
    version: 1,
    events: [],
    current: { permission: false },
  });
  expect(sanitizeReceptionDiagnostics(null, { running: true })).toBeUndefined();
});

/** Something from each source. */
async function fill(): Promise<void> {
  phone.events = [event(3)];
  const call = beginCallDiagnostic();
  call.state('connected');
  call.close();
  beginMediaTransferTrace('send').finish('ok', 12);
  beginServerRequestTrace('/api/contacts', 'GET').finish('ok');
  // Reads the report again until the media note is in it, so that no test goes on before that.
  await expect.poll(readReport).toHaveProperty('media');
}

test('the report has all four sources, and without them nothing but its form', async () => {
  provideNativeModule('RuzeZivuvorIzovera', phone);
  // The phone has neither events nor flags here, so its part is undefined, and JSON.stringify
  // leaves such members out.
  expect(await readReport()).toEqual({ format: 1, calls: [] });
  await fill();
  expect(Object.keys(await readReport())).toEqual(['format', 'calls', 'reception', 'media', 'requests']);
  provideNativeModule('RuzeZivuvorIzovera', {});
  expect(Object.keys(await readReport())).toEqual(['format', 'calls', 'media', 'requests']);
});

test('when one source can’t be cleared, the others are, and the failure is told', async () => {
  provideNativeModule('RuzeZivuvorIzovera', phone);
  await fill();
  // The requests are the first source to be cleared, so if their failure ended the loop, the
  // others would still be in the report.
  files.beforeWrite = address => {
    if (address.includes('server-requests')) throw new Error('full');
  };
  await expect(clearCallDiagnosticsReport()).rejects.toThrow('full');
  expect(await readReport()).toEqual({ format: 1, calls: [] });
});

test('after many long calls the report still fits into what apps hand on', async () => {
  const sample = { sendKbps: 32, receiveKbps: 32, loss: 0.01, rttMs: 50, concealment: 0 };
  // 16 calls with 120 samples each of sound and of video, 3,840 in all.
  for (let call = 0; call < 16; call++) {
    const { sample: note, videoSample } = beginCallDiagnostic();
    for (let second = 0; second < 120; second++) {
      note(sample as Parameters<typeof note>[0]);
      videoSample({ sendCodec: 'video/VP8', sendWidth: 1280, sendHeight: 720, sendFps: 30, sendKbps: 1500 });
    }
  }
  const text = await exportCallDiagnosticsReport();
  expect(text.length).toBeLessThanOrEqual(200_000);
  // The export drops calls from the front until the text fits, but keeps the last one whatever its
  // size. More than one left shows that it fitted before it came to that.
  expect(JSON.parse(text).calls.length).toBeGreaterThan(1);
});
