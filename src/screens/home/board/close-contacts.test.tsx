/*
 * Tests the board of contacts with two native parts replaced: `Text` records what it draws, and
 * the row list draws each row without a layout. The tests share one made-up hub, whose maps supply
 * unread counts, presence and dialogs; what a test puts there stays for those after it.
 * `showBoard` draws the board with default props and gives back a function that draws it again
 * with others. The last test skips the drawing and calls the hook `useBoard` directly.
 */
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import type { ComponentProps, ComponentType, ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { PeerPresence } from '@/chat/presence-labels';
import { applyLanguage } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { person } from '@/model/contacts/contacts.fixture';
import { pressBack } from '@/platform/back-request.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import type { RowList } from '@/ui/kit/pages/row-list';
import { CloseContacts, type CloseContactsProps } from './close-contacts';
import { useBoard } from './use-board';

/**
 * Holds the children of each `Text` in the order of drawing, for all tests together.
 */
const drawn: ReactNode[] = [];

// Everything that is read is one of these: each tells what it draws.
vi.mock('react-native', async load => {
  const native = await load<Record<string, unknown>>();
  const Original = native.Text as ComponentType<{ children?: ReactNode }>;
  const Text = (props: { children?: ReactNode }) => {
    drawn.push(props.children);
    return <Original {...props} />;
  };
  // The order matters. `unstable_batchedUpdates` stands before the spread as a mere default, so
  // that the key exists: Vitest throws when code reads an export that the mock doesn't have.
  // `Text` stands last and so replaces the real one.
  return { unstable_batchedUpdates: undefined, ...native, Text };
});

// Without a layout the real one draws no rows.
vi.mock('@/ui/kit/pages/row-list', () => ({
  // Rows still go through the board's own `renderItem`, so what the tests find is what the board
  // draws.
  RowList: ({ data, renderItem, ListHeaderComponent: header }: ComponentProps<typeof RowList<Contact>>) => (
    <>
      {header as ReactNode}
      {data.map((item, index) => (
        <div key={item.publicKey}>{renderItem({ item, index })}</div>
      ))}
    </>
  ),
}));

vi.mock(import('@/ui/kit/light/plain-text'), async load => ({ ...(await load()), isPlainText: () => false }));

// The texts looked for below are Russian, so the language has to be set before anything is drawn.
beforeEach(() => applyLanguage('ru'));
afterEach(() => {
  // Unmounting comes first, so that timers started on a fake clock are cleared while that clock is
  // still in place.
  cleanup();
  vi.useRealTimers();
});

const unread = new Map<string, number>();
/**
 * Has just what these tests need, hence the cast. `homeAlerts` looks into `unread` when it is
 * called, so a test can change a count without making a new hub.
 */
const hub = {
  server: 'online',
  dialogs: new Map(),
  calls: {},
  presence: new Map<string, PeerPresence>(),
  blocked: new Set(),
  alerts: { homeAlerts: (peer: string) => ({ text: unread.get(peer) ?? 0, voice: 0, missed: 0 }) },
} as unknown as Messenger;
const source = createMessengerSource({ hub });
/**
 * The index becomes the order: a, b and c get 0, 1 and 2.
 */
const favorites = [...'abc'].map((letter, favoriteOrder) => person(letter, { favorite: true, favoriteOrder }));

function showBoard(news: Partial<CloseContactsProps> = {}) {
  const { rerender } = render(board(news));
  // These props are laid over the defaults, not over those of the first call. Whatever should stay
  // has to be passed again.
  return (news: Partial<CloseContactsProps>) => rerender(board(news));
}

function board(news: Partial<CloseContactsProps>) {
  const nothing = () => {};
  return (
    <MessengerProvider value={source}>
      <CloseContacts
        contacts={favorites}
        searching={false}
        availableWidth={376}
        onOpen={nothing}
        onRemove={nothing}
        onFavorite={nothing}
        onReorder={async () => {}}
        onSound={async () => {}}
        favoriteBusy={false}
        {...news}
      />
    </MessengerProvider>
  );
}

test('one more unread message draws its number, and nothing else', () => {
  unread.set('b'.repeat(64), 6);
  showBoard();
  // Forgets the first drawing. The array is emptied in place because the mock keeps pushing into
  // this very one.
  drawn.length = 0;
  act(() => {
    unread.set('b'.repeat(64), 7);
    source.change();
  });
  // A single entry proves that no other `Text` was drawn again, not even the name beside the
  // number.
  expect(drawn).toEqual([7]);
});

test('how long somebody has been away grows by itself', () => {
  vi.useFakeTimers();
  hub.presence.set('b'.repeat(64), { state: 'offline', lastSeenAt: Date.now() - 50_000 });
  showBoard();
  screen.getByText('был(а) только что');
  // 50 s and 15 s more make 65 s, which is past the first minute. No new props or hub changes are
  // given, so the board has to redraw by itself.
  act(() => void vi.advanceTimersByTime(15_000));
  screen.getByText('был(а) 1 мин назад');
});

test('a new order is stored once at a time, and a failure is told; “back” ends the ordering after that', async () => {
  // Replaced by the reject of the save in progress, so the test decides when that save fails.
  let fail = (_reason: Error) => {};
  const reorder = vi.fn(
    () =>
      new Promise<void>((_, reject) => {
        fail = reject;
      }),
  );
  showBoard({ onReorder: reorder });
  fireEvent.contextMenu(screen.getByText('b'));
  const move = (name: string, key: string) =>
    act(async () => void fireEvent.keyDown(screen.getByRole('slider', { name: `Переместить: ${name}` }), { key }));
  // a is already the first, so nothing changes and nothing is stored.
  await move('a', 'ArrowUp');
  expect(reorder).not.toHaveBeenCalled();
  // This move starts a save that stays open. The move of c comes while it runs and must not start
  // another, which leaves one call with the order b, a, c.
  await move('b', 'ArrowUp');
  await move('c', 'ArrowUp');
  expect(reorder).toHaveBeenCalledExactlyOnceWith(
    'favorites',
    [...'bac'].map(letter => letter.repeat(64)),
  );
  const isArranging = () => screen.queryAllByRole('slider').length > 0;
  const back = () => act(async () => void pressBack());
  // The save is still running, so going back must leave the sliders where they are.
  await back();
  expect(isArranging()).toBe(true);
  await act(async () => fail(new Error('SQLITE_FULL')));
  await screen.findByText('Не удалось сохранить порядок. Попробуйте ещё раз.');
  await back();
  // The `back` before this ended the ordering, so one more press finds nobody to handle it and
  // gives false.
  expect([isArranging(), pressBack()]).toEqual([false, false]);
});

test('whoever has just been spoken to stays below the finger for what is added, and moves to the top after that', () => {
  vi.useFakeTimers();
  devicePermissions.willGrant = true;
  hub.dialogs.set('e'.repeat(64), { initialized: true } as Dialog);
  // The place in the string becomes `listOrder`, so "edf" stands for e having moved to the front.
  const people = (order: string) => [...order].map((letter, listOrder) => person(letter, { listOrder }));
  const show = showBoard({ contacts: people('def') });
  const buttons = () => screen.getAllByRole('button', { name: /^Позвонить: / });
  // The label ends with the name, here a single letter, so the last characters together spell the
  // order on the screen.
  const order = () =>
    buttons()
      .map(button => button.getAttribute('aria-label')!.at(-1))
      .join('');
  const finger = { identifier: 0, pageX: 0, pageY: 0 };
  const touch = (kind: 'touchStart' | 'touchEnd', target: Element) =>
    fireEvent[kind](target, { touches: kind === 'touchStart' ? [finger] : [], changedTouches: [finger] });
  const pass = (milliseconds: number) => act(() => void vi.advanceTimersByTime(milliseconds));
  // Button 1 belongs to e. It is held for a second and let go before the order with e in front
  // arrives.
  touch('touchStart', buttons()[1]!);
  pass(1000);
  touch('touchEnd', buttons()[1]!);
  show({ contacts: people('edf') });
  pass(3000);
  // Three seconds after the new order came, e still has its old place; after six it has moved up.
  expect(order()).toBe('def');
  pass(3000);
  expect(order()).toBe('edf');
});

test('the end of a hold opens no chat, even before the order to change is drawn', () => {
  const onOpen = vi.fn();
  const props = { contacts: favorites, searching: false, onOpen } as unknown as CloseContactsProps;
  const { result } = renderHook(() => useBoard(props, { favorites, contacts: [] }));
  const { arrange, tap } = result.current.actions;
  // Both calls are made in one `act`, with no render between them. `tap` therefore can't rely on
  // drawn state to know that ordering has begun.
  act(() => {
    arrange('favorites');
    tap(favorites[0]!);
  });
  expect([result.current.arranged, onOpen.mock.calls]).toEqual(['favorites', []]);
});
