/*
 * Draws `CallPresentation` around a sheet and checks what the user sees of a call as its state
 * changes. A plain object takes the place of the messenger, and a source made from it carries each
 * change to the components. The tests alter the call with `changeCall`, act through `back` and
 * `press`, and read the buttons or the `chatCovered` that the component writes back into the
 * source. The call of `beforeEach` is already ringing, so a test that begins in another phase
 * changes it before `show`.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { Profiler } from 'react';
import { Text } from 'react-native';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CallState } from '@/calls/state/call-state';
import { togetherCallPresentation } from '@/calls/state/together-call';
import { DeviceCalls } from '@/chat/personal/calls/device-calls';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { Toast } from '@/chat/personal/messenger/toast';
import { applyLanguage } from '@/core/i18n/language';
import { person } from '@/model/contacts/contacts.fixture';
import { InsetsContext } from '@/platform/window-frame';
import { arriveAtChat } from '@/screens/shell/arrivals';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { provideCallOverlay, SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { callOverlay } from './call-overlay';
import { CallPresentation } from './call-presentation';

beforeAll(() => {
  applyLanguage('ru');
  provideCallOverlay(callOverlay);
});

const boris = person('b', { name: 'Boris' });
const list = { supported: true, selected: 'receiver', devices: [{ id: 'receiver', kind: 'receiver' }] };
/**
 * Shared by all tests and not built anew in `beforeEach`, so whoever sets `recoveringIce` has to
 * set it back.
 */
const calls = { videoStreams: () => ({}), audioOutputs: async () => list, recoveringIce: false };

let source: ReturnType<typeof createMessengerSource>;
let hub: Messenger;
/**
 * Puts a new call object in place even for `{}`, so an empty change stands for news that leaves
 * the call as it was. `note` gets the state before and after, and `source.change` comes last
 * because the components are to read the finished state.
 */
const changeCall = (call: Partial<CallState>) =>
  act(async () => {
    const dialog = hub.dialogs.get(boris.publicKey)!;
    const before = dialog.call;
    dialog.call = { ...before, ...call };
    hub.calls.note(boris.publicKey, before, dialog.call);
    source.change();
  });
const back = () => act(async () => void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })));
const press = (name: string) => act(async () => screen.getByRole('button', { name }).click());
const isCovered = () => source.current().chatCovered;

beforeEach(() => {
  const call: CallState = { phase: 'incoming', session: 'a', voice: true, incoming: true };
  const dialog = { contact: boris, call, conversation: { calls }, audioBlocked: false };
  const dialogs = new Map([[boris.publicKey, dialog as unknown as Dialog]]);
  hub = {
    publicKey: 'anna',
    removal: { goneNames: [] },
    calls: new DeviceCalls(dialogs),
    toast: new Toast(),
    dialogs,
    hangup: vi.fn(async () => {
      throw new Error('Нет связи с сервером · пробуем снова');
    }),
    dismissBusy: vi.fn(),
  } as unknown as Messenger;
  hub.calls.enter(boris.publicKey);
  source = createMessengerSource({ hub });
});
afterEach(() => {
  // Runs after a failed test too, so no later test inherits a stopped clock.
  vi.useRealTimers();
  cleanup();
});

let drawn = 0;
const show = (isSheetOpen = false) =>
  act(async () =>
    render(
      <InsetsContext.Provider value={{ top: 0, right: 0, bottom: 0, left: 0 }}>
        <MessengerProvider value={source}>
          <Profiler id="calls" onRender={() => drawn++}>
            <CallPresentation error="">
              <SequencedModal visible={isSheetOpen}>
                <Text>Sheet</Text>
              </SequencedModal>
            </CallPresentation>
          </Profiler>
        </MessengerProvider>
      </InsetsContext.Provider>,
    ),
  );

// Follows the key of `viewOf`: the call made small is kept under `a undefined`, and its end turns
// the key into `a cancelled`, so the small form is forgotten and the call covers the chat again.
// The first `back` changes nothing because an incoming call ignores it; the last one reaches
// `dismissBusy`.
test('a call stays in sight while it rings, can be made small later, and comes back when it ends unanswered', async () => {
  await show();
  await back();
  expect(isCovered()).toBe(true);
  await changeCall({ phase: 'active', startedAt: Date.now() });
  await back();
  expect(isCovered()).toBe(false);
  await press('Вернуться к звонку');
  expect(isCovered()).toBe(true);
  await press('Свернуть');
  await changeCall({ phase: 'ended', endReason: 'cancelled' });
  expect(isCovered()).toBe(true);
  // Its window opens some frames later, unless the last one is only just closing.
  await waitFor(async () => {
    await back();
    expect(hub.dismissBusy).toHaveBeenCalled();
  });
});

test('a failure is told once: not again after a call, nor where the messenger has told it, and in a call it goes', async () => {
  const failure = 'Камера не предоставила изображение.';
  vi.mocked(hub.hangup).mockRejectedValue(new Error(failure));
  vi.useFakeTimers();
  const wait = (ms: number) => act(async () => vi.advanceTimersByTimeAsync(ms));
  await changeCall({ phase: 'active', video: true });
  await show();
  await wait(1000);
  await press('Завершить разговор');
  await press('Скрыть управление звонком');
  expect(screen.queryByRole('button', { name: 'Показать управление звонком' })).toBeNull();
  await wait(10_000);
  await press('Скрыть управление звонком');
  await press('Показать управление звонком');

  const end = () => changeCall({ phase: 'ended' });
  // Here the call has ended before the rejection arrives, so `change` has to look up the view that
  // holds by then, and the failure must still be seen.
  vi.mocked(hub.hangup).mockImplementation(async () => {
    await end();
    throw new Error(failure);
  });
  await press('Завершить разговор');
  expect(screen.getByText(failure)).toBeDefined();
  // This call lasts longer than the notice. If the failure were still kept when it ends, the view
  // without a call would show it once more.
  await changeCall({ phase: 'active', session: 'b' });
  await wait(10_000);
  await end();
  expect(screen.queryByText(failure)).toBeNull();

  // The toast already holds the same text, so `act` stores nothing and a single match is left.
  hub.toast.say(failure);
  await changeCall({ phase: 'active', session: 'c' });
  await wait(1000);
  await press('Завершить разговор');
  expect(screen.getAllByText(new RegExp(failure))).toHaveLength(1);
});

test.each([false, true])('nobody is told that they talk while the connection is lost (video: %s)', async video => {
  await changeCall({ phase: 'active', video });
  await show();
  calls.recoveringIce = true;
  await changeCall({});
  expect(screen.getByText('Восстанавливаем соединение…')).toBeDefined();
  calls.recoveringIce = false;
  await changeCall({});
  expect(screen.queryByText('Восстанавливаем соединение…')).toBeNull();
});

test('an open window shows the whole call by itself', async () => {
  await show(true);
  // The sheet stays mounted under the call but is inert. The single accept button shows that the
  // root's own call window stays shut while the sheet draws the call.
  const window = screen.getByText('Sheet').closest('[inert]');
  expect(window).not.toBeNull();
  expect(screen.getAllByRole('button', { name: 'Принять' })).toHaveLength(1);
  await changeCall({ phase: 'active' });
  await back();
  expect(isCovered()).toBe(false);
  expect(screen.getByText('Sheet').closest('[inert]')).toBeNull();
});

test('what lies behind a window keeps its place while a call goes on', async () => {
  await changeCall({ phase: 'active' });
  await show(true);
  await back();
  // Both the root and the sheet draw the strip, and the lower one is hidden from assistive
  // technology: one button without `hidden`, two with it.
  expect(screen.getAllByRole('button', { name: 'Вернуться к звонку' })).toHaveLength(1);
  expect(screen.getAllByRole('button', { name: 'Вернуться к звонку', hidden: true })).toHaveLength(2);
});

test('a chat that has to wait says so beside a small call', async () => {
  await changeCall({ phase: 'active' });
  await show();
  await screen.findByRole('button', { name: 'Свернуть' });
  await press('Свернуть');
  let withdraw = () => {};
  act(() => {
    withdraw = arriveAtChat('Vera', () => {});
  });
  screen.getByText('Чат «Vera» откроется, когда вы здесь закончите.');
  screen.getByRole('button', { name: 'Вернуться к звонку' });
  act(withdraw);
});

test('what two people do together shows their call until it is asked for', async () => {
  await changeCall({ phase: 'active' });
  const token = {};
  const view = { key: 'k', profile: 'anna', peer: boris.publicKey, opened: false };
  togetherCallPresentation.set(token, view);
  await show();
  expect([isCovered(), source.current().togetherCallPeer]).toEqual([false, boris.publicKey]);
  // While `opened` is false the request is dropped. Once it is true, the next request stores the
  // place `a k`, and that brings up the whole call.
  await act(async () => source.current().showCall());
  expect(isCovered()).toBe(false);
  await act(async () => togetherCallPresentation.set(token, { ...view, opened: true }));
  await act(async () => source.current().showCall());
  expect(isCovered()).toBe(true);
  togetherCallPresentation.clear(token);
});

test.each([false, true])('a call in which nothing happens is drawn once a second (video: %s)', async video => {
  vi.useFakeTimers();
  await changeCall({ phase: 'active', startedAt: Date.now(), video, camera: 'on' });
  await show();
  await act(async () => vi.advanceTimersByTimeAsync(1000));
  drawn = 0;
  // Fifty steps of 100 ms make five seconds and so five drawings; the fifty empty changes must add
  // none. The count starts after a first second, so the opening itself is left out.
  for (let tenths = 0; tenths < 50; tenths++) {
    // Others come online, and messages arrive.
    await changeCall({});
    await act(async () => vi.advanceTimersByTimeAsync(100));
  }
  vi.useRealTimers();
  expect(drawn).toBe(5);
});
