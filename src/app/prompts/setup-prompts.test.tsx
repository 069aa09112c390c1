/*
 * Runs the queue of setup questions on a fake clock and compares a log of what was asked and taken
 * back, each entry with its second. The first tests give the queue made-up entries, so answers can
 * change while it runs. The last one mounts the badge hook over a fake phone and looks at the
 * texts and the cancelling. Time in a test adds up over its waits, so the seconds in the log count
 * from its start.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';
import { AndroidSetupPromptQueue, type SetupPrompt } from './setup-prompt-queue';
import { useBadgeUpdateSetup } from './setup-prompts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  // Unmounts the hook while the fake phone and the fake clock are still in place, since its
  // cleanup uses them.
  cleanup();
  provideNativeModule('RuzeZivuvorIzovera', null);
  vi.useRealTimers();
});

/** What a phone asks, with the second in which it does. */
function startQueue(answers: { [kind in SetupPrompt['kind']]?: boolean }) {
  const start = Date.now();
  const log: string[] = [];
  const note = (what: string) => void log.push(`${Math.round((Date.now() - start) / 1000)} ${what}`);
  const queue = new AndroidSetupPromptQueue();
  const entry = (kind: SetupPrompt['kind']): SetupPrompt => ({
    kind,
    canRun: () => true,
    async request() {
      note(kind);
      // Looked up at each request, so a test can change the answer between two questions by
      // changing the object it passed in.
      return answers[kind] ?? false;
    },
    cancel: () => note(`no ${kind}`),
  });
  // Badges register first, so a log that starts with calls shows that the order doesn't come from
  // registering.
  const leave = { badges: queue.register(entry('badges')), calls: queue.register(entry('calls')) };
  return { queue, log, leave };
}

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

test('calls are asked about first, and badges after a pause', async () => {
  const answers = { calls: true, badges: true };
  const { queue, log } = startQueue(answers);
  await pass(20);
  expect(log).toEqual(['4 calls']);
  answers.calls = false;
  queue.dismissed();
  await pass(30);
  // The dismissal comes at second 20 and the next question at 30. Calls now answer false, which
  // means nothing was shown, so badges follow in the same second.
  expect(log).toEqual(['4 calls', '30 calls', '30 badges']);
});

test('a question goes when the app does, and comes again a while after it', async () => {
  const { queue, log, leave } = startQueue({ calls: true });
  await pass(5);
  queue.pause();
  await pass(60);
  queue.resume();
  await pass(5);
  leave.calls();
  await pass(20);
  // Paused at 5, resumed at 65, asked again at 69. Unregistering at 70 takes the open question
  // back, and badges follow ten seconds later.
  expect(log).toEqual(['4 calls', '5 no calls', '69 calls', '70 no calls', '80 badges']);
});

test('a question that comes after the app has left is taken back', async () => {
  const queue = new AndroidSetupPromptQueue();
  let show = (_: boolean) => {};
  const cancel = vi.fn();
  const request = () => new Promise<boolean>(resolve => (show = resolve));
  queue.register({ kind: 'calls', canRun: () => true, request, cancel });
  await pass(5);
  queue.pause();
  // Forgets what the pause itself may have cancelled, so that the count below is of the late
  // answer alone.
  cancel.mockClear();
  show(true);
  await pass(0);
  expect(cancel).toHaveBeenCalledOnce();
});

test('the phone asks in the language of the interface, and not over a photo', async () => {
  applyLanguage('de');
  const phone = {
    addListener: () => ({ remove() {} }),
    requestBadgeSetup: vi.fn(async () => true),
    cancelBadgeSetup: vi.fn(async () => {}),
  };
  provideNativeModule('RuzeZivuvorIzovera', phone);
  appState.change('active');
  const owner = 'a'.repeat(64);
  renderHook(() => useBadgeUpdateSetup(owner, true));
  await act(() => pass(5));
  expect(phone.requestBadgeSetup).toHaveBeenCalledWith(owner, expect.objectContaining({ later: 'Später' }));
  expect(phone.cancelBadgeSetup).not.toHaveBeenCalled();
  let uncover = () => {};
  act(() => {
    uncover = coverChatWithMedia();
  });
  // Covering the chat ends the hook's effect, and unregistering takes back the question that is
  // open.
  expect(phone.cancelBadgeSetup).toHaveBeenCalledOnce();
  act(uncover);
  applyLanguage('ru');
});
