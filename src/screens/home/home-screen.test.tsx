/*
 * Renders the whole home screen over a started messenger, with the device, the alerts, the app's
 * state and the “back” request replaced by versions in memory. Before a test `hub` is made anew;
 * the test fills it with dialogs and calls, then `showHome` connects it to a source and draws.
 * That order matters where the first drawing is checked: later changes to the hub need
 * `hub.emit()` inside `act` to be seen. The tests find things by their Russian labels, so the
 * language is set before the hub starts.
 */
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { Fragment, type ReactNode, useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { addDialog, startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { createSettings } from '@/core/formats/account-settings';
import { applyLanguage } from '@/core/i18n/language';
import { person } from '@/model/contacts/contacts.fixture';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { appState } from '@/platform/app-state.memory';
import { pressBack } from '@/platform/back-request.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { InsetsProvider } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider, type MessengerSource } from '@/screens/shell/messenger-context';
import type { HomeScreenProps, HomeTab } from '@/screens/shell/screen-properties';
import { HomeScreen } from './home-screen';

type ListProps = {
  data: readonly unknown[];
  renderItem: (row: { item: unknown; index: number }) => ReactNode;
  ListHeaderComponent: ReactNode;
};

// Without a layout the real list has no rows.
vi.mock('@legendapp/list/react-native', () => ({
  // Draws the header and then all rows at once. A row's key is its content as JSON, so a row whose
  // data changes is mounted anew, and two equal items would clash.
  LegendList: ({ data, renderItem, ListHeaderComponent }: ListProps) => (
    <>
      {ListHeaderComponent}
      {data.map((item, index) => (
        <Fragment key={JSON.stringify(item)}>{renderItem({ item, index })}</Fragment>
      ))}
    </>
  ),
}));

/**
 * Spread over the defaults of `logCall`, which describe an outgoing call that has ended.
 */
const MISSED = { incoming: true, reason: 'Пропущенный звонок' };

let hub: Messenger;
const callIn = vi.fn<Messenger['call']>();

beforeEach(async () => {
  resetDevice();
  // A test that makes writing fail may stop before it puts this back, so it is undone here for the
  // next one.
  keyValueStore.beforeWrite = () => {};
  applyLanguage('ru');
  hub = await startedHub();
  hub.server = 'online';
  // Pressing a call button then reaches the mock, whose arguments and result the tests control.
  Object.assign(hub, { call: callIn });
  // Has to be repeated for each test, because `resetAllMocks` below takes the resolved value away.
  callIn.mockResolvedValue();
});
afterEach(() => {
  cleanup();
  vi.resetAllMocks();
});

/**
 * The peer's key is the letter 64 times, so 'a' here is the same person as 'a'.repeat(64) in
 * `hub.blocked`. `more` comes last and wins over the defaults.
 */
function logCall(letter: string, name: string, more: Partial<CallLogEntry> = {}) {
  // The number of entries so far: the first call gets '0', the second '1'. It stays unique as long
  // as no entry is removed between two calls of this function.
  const id = String(hub.callLog.entries.length);
  const peer = letter.repeat(64);
  hub.callLog.recordCallLog({
    ...{ id, peer, name, time: Date.now(), incoming: false, video: false, reason: 'Звонок завершён', duration: 0 },
    ...more,
  });
}

const frame = { x: 0, y: 0, width: 412, height: 915 };
const insets = { top: 0, right: 0, bottom: 0, left: 0 };
const nothing = async () => {};

/**
 * Holds the tab as the screen's parent would. `more` is spread last, so a test that passes `tab`
 * pins it: pressing another tab then changes only the state here, not what is shown.
 */
function Home({ source, ...more }: { source: MessengerSource } & Partial<HomeScreenProps>) {
  const [tab, setTab] = useState<HomeTab>('contacts');
  return (
    <InsetsProvider initialMetrics={{ frame, insets }}>
      <MessengerProvider value={source}>
        <HomeScreen
          settings={createSettings('Vera', 'vps-relay')}
          contacts={[]}
          tab={tab}
          onTabChange={next => setTab(next)}
          onOpen={nothing}
          onOpenGroup={nothing}
          onAdd={nothing}
          onInvitation={nothing}
          onUpdate={nothing}
          onFavorite={nothing}
          onSound={nothing}
          onDelete={nothing}
          onReorder={nothing}
          onSaveProfile={nothing}
          onHome={nothing}
          externalError=""
          settingsRequest={undefined}
          onSettingsOpened={nothing}
          {...more}
        />
      </MessengerProvider>
    </InsetsProvider>
  );
}

function showHome(more: Partial<HomeScreenProps> = {}) {
  const source = createMessengerSource({ hub });
  // Set before the first drawing, so that a change the hub reports is passed on to the source the
  // screen reads from.
  vi.mocked(hub.changed).mockImplementation(() => source.change());
  render(<Home source={source} {...more} />);
}

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const labelOf = (element: HTMLElement) => element.getAttribute('aria-label');
/**
 * The async `act` also waits for promises that the click has started, as far as they settle at
 * once.
 */
const press = (element: HTMLElement) => act(async () => void fireEvent.click(element));
/**
 * Matched by its beginning, because the label grows by the number of missed calls.
 */
const openCalls = () => press(screen.getByRole('tab', { name: /^Звонки/ }));
const callers = () => screen.queryAllByRole('button', { name: /^Позвонить из журнала/ }).map(labelOf);

test('somebody new has one thing to press: what leads to their first contact', async () => {
  const onAdd = vi.fn();
  showHome({ onAdd });
  const names = screen.getAllByRole('button').map(labelOf);
  // The whole list is compared, so one more button anywhere on the screen fails the test.
  expect(names).toEqual(['RUVI — на главный экран', 'Добавить собеседника']);
  expect(screen.queryByRole('textbox')).toBeNull();
  await press(button('Добавить собеседника'));
  expect(onAdd).toHaveBeenCalled();
});

test('whoever the server doesn’t know signs in first', async () => {
  hub.server = 'unconfigured';
  showHome();
  await screen.findByRole('button', { name: 'Войти' });
  expect(screen.queryByRole('button', { name: 'Добавить собеседника' })).toBeNull();
  expect(screen.queryByText('Здесь будут ваши близкие')).toBeNull();
});

test('missed calls are counted until they are seen in their tab, but not those of strangers and blocked contacts', async () => {
  addDialog(hub, 'a');
  addDialog(hub, 'b');
  hub.blocked = new Set(['b'.repeat(64)]);
  for (const [letter, name] of [
    ['a', 'Anna'],
    ['b', 'Boris'],
    ['c', 'Clara'],
  ] as const)
    logCall(letter, name, MISSED);
  showHome();
  const tab = () => screen.getByRole('tab', { name: /^Звонки/ });
  // Three calls were missed, but Boris is blocked and Clara has no dialog, which leaves 1.
  expect(labelOf(tab())).toBe('Звонки. Пропущенных звонков: 1');
  expect(within(tab()).getByText('1')).toBeTruthy();
  await openCalls();
  expect(labelOf(tab())).toBe('Звонки');
  // The tab of calls stays open, yet a call missed while the app is in the background must count
  // until the app is active again.
  act(() => appState.change('background'));
  const miss = () =>
    act(async () => {
      logCall('a', 'Anna', { ...MISSED, time: Date.now() });
      hub.emit();
    });
  // Lets the clock move on, so that the next call has a later time than the moment the tab was
  // last seen.
  await new Promise(resolve => setTimeout(resolve, 2));
  await miss();
  expect(labelOf(tab())).toBe('Звонки. Пропущенных звонков: 1');
  await act(async () => appState.change('active'));
  expect(labelOf(tab())).toBe('Звонки');
});

test('who is a contact can be opened and called back, unless they are blocked or away', async () => {
  const contacts = [person('a', { name: 'Anna' }), person('b', { name: 'Boris' })];
  for (const contact of contacts) addDialog(hub, contact.publicKey[0]!, { contact, initialized: true });
  hub.blocked = new Set([contacts[1]!.publicKey]);
  logCall('a', 'Anna');
  logCall('b', 'Boris');
  logCall('c', 'Clara');
  const onOpen = vi.fn();
  showHome({ contacts, onOpen });
  await openCalls();
  const canCall = (name: string) => !button(`Позвонить из журнала: ${name}`).disabled;
  // Several buttons may begin with this label; the last one is taken.
  const canOpen = (name: string) =>
    !screen.getAllByRole<HTMLButtonElement>('button', { name: RegExp(`^Открыть диалог: ${name}`) }).at(-1)!.disabled;
  expect(['Anna', 'Boris', 'Clara'].map(name => [canOpen(name), canCall(name)])).toEqual([
    [true, true],
    [true, false],
    [false, false],
  ]);
  // Fails only once. The message has to appear on the screen, and the failed call must not open
  // the dialog instead.
  callIn.mockRejectedValueOnce(new Error('Подключаем собеседника. Попробуйте через несколько секунд.'));
  await press(button('Позвонить из журнала: Anna'));
  expect(callIn).toHaveBeenCalledWith(contacts[0]!.publicKey, true, false);
  screen.getByText('Подключаем собеседника. Попробуйте через несколько секунд.');
  expect(onOpen).not.toHaveBeenCalled();
  act(() => {
    hub.server = 'offline';
    hub.emit();
  });
  expect(canCall('Anna')).toBe(false);
});

/** Shows the buttons behind a row. */
async function swipeOpen(row: HTMLElement): Promise<void> {
  const move = (kind: 'touchStart' | 'touchMove' | 'touchEnd', pageX: number) => {
    const finger = { identifier: 0, target: row, pageX, pageY: 0 };
    // When a finger is lifted it is no longer among `touches`, but still among `changedTouches`.
    act(() => void fireEvent[kind](row, { touches: kind === 'touchEnd' ? [] : [finger], changedTouches: [finger] }));
  };
  // The finger goes from 300 over 270 to 200, which is 100 to the left.
  move('touchStart', 300);
  for (const x of [270, 200]) move('touchMove', x);
  move('touchEnd', 200);
  // A click that comes at once belongs to it.
  await new Promise(resolve => setTimeout(resolve));
}

test.each<HomeTab>(['contacts', 'calls'])(
  '“back” ends what is seen in the tab “%s”, a search or an open row, before it leads elsewhere',
  async tab => {
    logCall('a', 'Anna');
    showHome({ tab, contacts: [person('a', { name: 'Anna' })] });
    const search = () => screen.getByRole<HTMLInputElement>('textbox');
    const type = (value: string) => act(() => void fireEvent.change(search(), { target: { value } }));
    const back = () => {
      // Kept outside of `act`, which doesn't hand on what its callback returns.
      let isTaken = false;
      act(() => {
        isTaken = pressBack();
      });
      return isTaken;
    };
    type('anna');
    await swipeOpen(screen.getByText('Anna'));
    // The row is gone, and comes back as it was.
    type('boris');
    // The elements are evaluated from left to right. The first “back” empties the search, which
    // brings Anna's row back still open; the second closes that row; the third finds nothing to
    // end and returns false.
    expect([back(), search().value, back(), back()]).toEqual([true, '', true, false]);
  },
);

test('clearing deletes the calls that are shown, and says when it could not', async () => {
  logCall('a', 'Anna');
  logCall('b', 'Boris');
  logCall('a', 'Anna');
  showHome();
  await openCalls();
  act(() => void fireEvent.change(screen.getByRole('textbox'), { target: { value: 'anna' } }));
  await press(button('Очистить список звонков'));
  // Two of the three calls are Anna's, and the search hides the one of Boris.
  screen.getByText('Удалить показанные записи звонков: 2?');
  keyValueStore.beforeWrite = () => {
    throw new Error('SQLITE_FULL');
  };
  await press(button('Очистить'));
  await screen.findByText('Не удалось очистить список звонков. Попробуйте ещё раз.');
  // The question is still open after the failure, so the same button can be pressed again once
  // writing works.
  keyValueStore.beforeWrite = () => {};
  await press(button('Очистить'));
  // The search for 'anna' still stands and now finds nothing, though the call of Boris is left in
  // the log.
  await screen.findByText('Звонков не найдено.');
  await press(button('Очистить поиск'));
  expect(callers()).toEqual(['Позвонить из журнала: Boris']);

  act(() => void fireEvent.change(screen.getByRole('textbox'), { target: { value: 'boris' } }));
  await press(button('Очистить список звонков'));
  await press(button('Очистить'));
  // With the last call gone the text is that of an empty log, not of a search without results,
  // although 'boris' is still typed.
  await screen.findByText('Здесь будут ваши разговоры и пропущенные звонки.');
});

test('an own name that is being written stays until its author agrees to leave it', async () => {
  // The tab is pinned to the settings and its change is ignored, so what is checked is the form's
  // own refusal to close.
  showHome({ tab: 'settings', onTabChange: nothing });
  await press(button('Профиль и аккаунт'));
  const name = () => screen.queryByRole<HTMLInputElement>('textbox', { name: 'Ваше имя' });
  act(() => void fireEvent.change(name()!, { target: { value: 'Veronica' } }));
  await openCalls();
  await press(button('Назад к настройкам'));
  expect(name()?.value).toBe('Veronica');
  // Only the answer in the alert lets the form go; until then the name that was typed is still in
  // its field.
  act(() => pressAlertButton('Удалить'));
  expect(name()).toBeNull();
});
