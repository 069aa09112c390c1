import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { LANGUAGE_KEY, language } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { provideNativeModule } from '@/native/find-module.memory';
import { backgroundTasks } from '@/platform/background-tasks.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { periodicWork } from '@/platform/periodic-work.memory';
import { registerNativeReceptionTask } from './headless-tasks';
import type { ReceptionOwners } from './reception-owners';
import { type ReceptionContext, registerNativeReceptionWork } from './reception-work';

const SESSION = 'a'.repeat(32);
const WORK = 'b'.repeat(32);
const PLANNED = '01234567-89ab-cdef-0123-456789abcdef';
const LONGEST_TASK_MS = 70_000;

/** What the phone's service was told, in order. */
let log: string[];
let cancel: (record: { workId: string }) => void;
let isAllowed: boolean;
const messenger = { hub: { closed: false, server: 'online' }, isCurrent: () => true };
const owners: ReceptionOwners = {
  restoreMessenger: async () => messenger,
  previewCall: async () => void log.push('preview'),
  showBadge: async () => void log.push('badge'),
  groups: {
    restore: async () => log.push('groups'),
    areOnline: () => true,
    haveSecureChats: async () => false,
  },
};
const runtime = {
  addListener: (_event: string, listener: typeof cancel) => {
    cancel = listener;
    return { remove() {} };
  },
  receptionTrace: async (step: string) => void log.push(step),
  notificationStatus: async () => ({ running: true }),
  receptionWorkAllowed: async () => isAllowed,
  signalReceptionAllowed: async () => isAllowed,
  completePushWork: async (id: string) => void log.push(`done ${id}`),
  completeReceptionWork: async (id: string) => void log.push(`done ${id}`),
  completeReceptionWorkFallback: async (id: string, success: boolean) => void log.push(`done ${id} ${success}`),
};

await keyValueStore.setItem(LANGUAGE_KEY, 'it');

let ends: (() => void)[];
const work = (...registration: Parameters<typeof registerNativeReceptionWork>) =>
  ends.push(registerNativeReceptionWork(...registration));

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  log = [];
  ends = [];
  isAllowed = true;
  provideNativeModule('RuzeZivuvorIzovera', runtime);
  registerNativeReceptionTask(owners);
});
afterEach(() => {
  for (const end of ends) end();
  vi.useRealTimers();
});

const wake = (kind: string, inMs: number, more = {}) => ({
  kind,
  session: SESSION,
  expiresAt: Date.now() + inMs,
  ...more,
});

async function start(task: string, input: unknown): Promise<string[]> {
  const run = backgroundTasks.start(task, input);
  await vi.advanceTimersByTimeAsync(LONGEST_TASK_MS);
  await run;
  return log;
}

test('notices speak the chosen language, also where nothing is drawn', async () => {
  await vi.waitFor(() => expect(language()).toBe('it'));
});

test('a call is tried again with growing pauses, and never past its deadline', async () => {
  const times: number[] = [];
  const begun = Date.now();
  work(context => {
    times.push(Date.now() - begun);
    expect((context as ReceptionContext).deadline).toBe(begun + 6000);
    return 'retry';
  });
  const retries = Array(5).fill('push-call-retry');
  expect(await start('RivuPushReception', wake('call', 6000))).toEqual([
    ...['push-js-start', 'push-restore-done', ...retries, 'push-call-deadline', 'push-js-done', `done ${SESSION}`],
  ]);
  expect(times).toEqual([0, 500, 1500, 3500, 5500]);
});

test('a message is received in one pass, and then stored even when that pass wanted another', async () => {
  work(() => 'retry');
  work(() => log.push('stored'), 'message');
  const steps = await start('RivuPushReception', wake('message', 60_000, { workId: WORK }));
  expect(steps).toEqual(['push-js-start', 'stored', 'push-js-done', `done ${WORK}`]);
});

test.each([
  ['expired', wake('message', 0)],
  ['too far ahead', { ...wake('message', 0), expiresAt: 1_060_001 }],
  ['without a session', { kind: 'call', expiresAt: 1_001_000 }],
  ['of an unknown kind', { kind: 'story', session: SESSION, expiresAt: 1_001_000 }],
])('a push that is %s starts nothing', async (_name, input) => {
  vi.setSystemTime(1_000_000);
  expect(await start('RivuPushReception', input)).toEqual([]);
});

test('planned work that was cancelled before it began does nothing, and is reported', async () => {
  work(() => log.push('worked'));
  cancel({ workId: PLANNED });
  await vi.advanceTimersByTimeAsync(59_000);
  const untouched = ['js-headless-start', 'js-headless-done', `done ${PLANNED}`];
  expect(await start('RivuReception', { workId: PLANNED })).toEqual(untouched);
  await vi.advanceTimersByTimeAsync(2000);
  log = [];
  expect(await start('RivuReception', { workId: PLANNED })).toContain('worked');
});

test('the service learns whether its fallback has received, and asks until the end', async () => {
  const input = () => wake('group', 30_000, { workId: WORK });
  expect(await start('RivuReceptionFallback', input())).toEqual(['groups', `done ${WORK} true`]);
  log = [];
  work(() => {
    isAllowed = false;
  });
  expect(await start('RivuReceptionFallback', input())).toEqual(['groups', `done ${WORK} false`]);
});

test('a phone without the service receives by itself every quarter of an hour', async () => {
  provideNativeModule('RuzeZivuvorIzovera', null);
  await androidRuntime().startBackground({ url: '', token: '', owner: '', language: 'ru', forceService: false });
  work(() => log.push('received'));
  const pass = periodicWork.pass();
  await vi.advanceTimersByTimeAsync(LONGEST_TASK_MS);
  await pass;
  expect(log).toEqual(['groups', 'received', 'badge']);
  await androidRuntime().stopBackground();
  expect(periodicWork.isStarted).toBe(false);
});
