/*
 * Checks the parsers of plans, checkpoints, manifests and receive journals, and the sealing of
 * headers between two contacts. Sound values are built from the fixture's plan and checkpoint, and
 * most refusals come from spreading one change over such a value. The expected message then shows
 * which check refused it. Where the order of members matters, the tests reverse an object's
 * entries and compare the results.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { randomBytes } from '@/platform/random';
import {
  assertSameMediaV2Journal,
  isMediaV2Producer,
  type MediaV2ReceiveJournal,
  parseMediaV2ReceiveJournal,
} from './receive-journal';
import {
  checkpointMatches,
  parseMediaV2ConversationCheckpoint,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
  parseMediaV2Plan,
} from './records';
import { createPairMediaV2AuthenticatedControl, parseMediaV2OpenControl } from './sealed-headers';
import { anna, boris, checkpoint, ID, plan } from './transfer.fixture';

const address = {
  v: 2,
  id: ID,
  sender: anna.publicKey,
  recipient: boris.publicKey,
  kind: 'video',
  checkpoint,
} as const;
/**
 * Parsed while the module loads, so a fixture that the parser refuses fails the whole file before
 * any test runs. Its member order is also the reference for the comparison of texts below.
 */
const manifest = parseMediaV2OpenManifest({ ...address, ...plan });
const secure = {
  protocol: 'secure-v3',
  room: 'a'.repeat(64),
  device: 'b'.repeat(32),
  epoch: 1,
  policyDigest: 'c'.repeat(64),
};

test('plans are taken up to their limits', () => {
  // 4,095,000 ms in pieces of 1000 ms make 4095 media segments. With the init segment that is
  // 4096, just what `maxSegments` grants.
  const long = { ...plan, durationMs: 4_095_000, segmentDurationMs: 1000, maxSegments: 4096 };
  // The second change needs 10,000 / 500 + 1 = 21 segments and grants 21. The Cyrillic name has
  // 180 characters but 360 bytes in UTF-8, so the limit counts characters.
  const sound = [{}, { durationMs: 10_000, segmentDurationMs: 500, maxSegments: 21 }, long, { name: 'я'.repeat(180) }];
  for (const change of sound) expect(parseMediaV2Plan({ ...plan, ...change })).toEqual({ ...plan, ...change });
  // The first change grants one segment too few. The second needs 4100 media segments and the init
  // segment, 4101 against 4096.
  for (const change of [
    { durationMs: 10_000, segmentDurationMs: 500, maxSegments: 20 },
    { ...long, segmentDurationMs: 999 },
    { frameRate: 25 },
    { profile: '2160p' },
    { videoCodec: 'hvc1' },
    { width: 1 },
    { height: 7681 },
    { name: 'a'.repeat(181) },
    { name: '  ' },
    { name: 'a/b' },
    { name: 'a\tb' },
    { more: 1 },
  ]) {
    // The change serves as the assertion's message, so a failure names the case that slipped
    // through.
    expect(() => parseMediaV2Plan({ ...plan, ...change }), JSON.stringify(change)).toThrow('Неверный план');
  }
});

test('manifests are read alike, whatever the order of their members', () => {
  const shuffled = Object.fromEntries(Object.entries(manifest).reverse());
  // Compared as texts because `toEqual` ignores the order of members and would pass even if the
  // parser kept the reversed one.
  expect(JSON.stringify(parseMediaV2OpenManifest(shuffled))).toBe(JSON.stringify(manifest));
  for (const change of [{ id: '0'.repeat(32) }, { sender: anna.publicKey.toUpperCase() }, { more: 1 }]) {
    expect(() => parseMediaV2OpenManifest({ ...manifest, ...change })).toThrow('Повреждёна карточка');
  }
  // A final manifest has no reserved limits, only actual totals. Putting `reservedBytes` back must
  // make it fail as an unknown member.
  const { reservedBytes, maxSegments: _, ...facts } = manifest;
  const final = { ...facts, actualBytes: 5, actualSegments: 2, digest: 'd'.repeat(64), segmentDurationMs: 500 };
  expect(parseMediaV2FinalManifest(final)).toEqual(final);
  expect(() => parseMediaV2FinalManifest({ ...final, reservedBytes })).toThrow('Повреждён итог');
});

test('a video belongs to one chat', () => {
  const parsed = parseMediaV2ConversationCheckpoint(secure);
  expect(checkpointMatches(parsed, parseMediaV2ConversationCheckpoint(secure))).toBe(true);
  expect(checkpointMatches(parsed, checkpoint)).toBe(false);
  // Each message belongs to a different stage: the outer shape, the pair binding, the protocol's
  // name, the members of the secure binding, and last the secure checkpoint's own parser.
  for (const [value, message] of [
    [null, 'к беседе'],
    [{ protocol: 'pair-v2', epoch: '0'.repeat(32) }, 'к контакту'],
    [{ protocol: 'pair-v1', epoch: checkpoint.epoch }, 'Неизвестный'],
    [{ ...secure, more: 1 }, 'к защищённой беседе'],
    [{ ...secure, epoch: 0 }, 'состав получателей'],
  ] as const) {
    expect(() => parseMediaV2ConversationCheckpoint(value)).toThrow(message);
  }
});

test('a header opens for the contact alone, and only as what it is', async () => {
  const { signal } = new AbortController();
  // Called with the two sides swapped to get the control that opens what the other one sealed.
  const headers = (identity: typeof anna, peer: typeof anna) =>
    createPairMediaV2AuthenticatedControl({
      identity,
      peer: peer.publicKey,
      mode: 'vps-relay',
      time: 1,
      caption: ' ',
      random: randomBytes,
      authorize: async () => {},
      assertCurrent() {},
    });
  const control = { v: 2, manifest, contentKey: 'a'.repeat(64) } as const;
  const box = await headers(anna, boris).sealOpen(control, signal);
  expect(parseMediaV2OpenControl(await headers(boris, anna).openOpen(box, signal))).toEqual(control);
  // Boris's own key is right here, but he expects a stranger as the sender, so the box must not
  // open.
  await expect(headers(boris, makeIdentity(randomBytes)).openOpen(box, signal)).rejects.toThrow('подлинности');
  // Both identities are right this time. The box is still refused because it was sealed as an open
  // header, not as a final one.
  await expect(headers(boris, anna).openFinal(box, signal)).rejects.toThrow('Повреждён итог');
  expect(() => parseMediaV2OpenControl({ ...control, contentKey: '0'.repeat(64) })).toThrow('Повреждён ключ');
});

test('a journal is read for the chat, profile and server that it was written for', () => {
  const expected = {
    id: ID,
    owner: boris.publicKey,
    peer: anna.publicKey,
    mode: 'vps-relay',
    origin: 'http://one',
  } as const;
  const shared = { v: 1, ...expected, time: 5, options: { forwarded: true } };
  const journal = {
    ...shared,
    checkpoint,
    manifest,
    attachment: mediaV2ProvisionalAttachment({ ...plan, caption: 'Lake' }),
    kind: 'pair',
    box: { nonce: '1'.repeat(48), ciphertext: '2'.repeat(32) },
  };
  // Reads the sound journal with some top-level members replaced, against the same `expected` each
  // time.
  const read = (change = {}) => parseMediaV2ReceiveJournal({ ...journal, ...change }, expected);
  expect(read()).toEqual(journal);
  const shuffled = parseMediaV2ReceiveJournal(Object.fromEntries(Object.entries(journal).reverse()), expected);
  expect(() => assertSameMediaV2Journal(read(), shuffled)).not.toThrow();
  // A different time alone is enough to make two journals differ.
  expect(() => assertSameMediaV2Journal(read(), read({ time: 6 }))).toThrow('изменился');

  const { policyDigest, room, device, epoch } = secure;
  // Repeats the values of `secure`, with the device under the name `senderDevice`, because a
  // secure journal's descriptor has to agree with its checkpoint.
  const descriptor = {
    v: 4,
    kind: 'secure-media-v2',
    id: ID,
    room,
    senderDevice: device,
    epoch,
    policyDigest,
    control: journal.box,
  };
  // A secure journal has no `box` of its own: the sealed header sits in the descriptor's
  // `control`.
  const { box: _, ...bare } = journal;
  const secured = { ...bare, kind: 'secure', checkpoint: secure, manifest: { ...manifest, checkpoint: secure } };
  const securely = (change = {}): MediaV2ReceiveJournal =>
    parseMediaV2ReceiveJournal({ ...secured, descriptor, receiverDevice: 'd'.repeat(32), ...change }, expected);
  expect(securely()).toMatchObject({ kind: 'secure', descriptor });

  // Each case is a function so that its error is thrown inside `expect`. In the last one, epoch 2
  // contradicts the checkpoint's epoch 1.
  for (const [damaged, message] of [
    [() => read({ origin: 'http://two' }), 'другому профилю или серверу'],
    [() => read({ options: 1 }), 'параметры'],
    [() => read({ attachment: { ...journal.attachment, bytes: 5, parts: 1 } }), 'загрузка видео повреждена'],
    [() => read({ box: { ...journal.box, nonce: '0'.repeat(48) } }), 'конверт'],
    [() => read({ more: 1 }), 'конверт'],
    [() => securely({ receiverDevice: 1 }), 'привязка'],
    [() => securely({ descriptor: { ...descriptor, epoch: 2 } }), 'привязка защищённого'],
  ] as const) {
    expect(damaged).toThrow(message);
  }
  expect([isMediaV2Producer({ inspect() {}, produce() {} }), isMediaV2Producer({ inspect() {} })]).toEqual([
    true,
    false,
  ]);
});
