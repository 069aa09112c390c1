/*
 * Renders Content with small text screens and checks where people end up after taps, “back”,
 * links, wishes for a chat and changes of the account. The stores, links, dialogs and “back” come
 * from in-memory modules, so a test can put data in, press a button and read the outcome. The home
 * screen leaves its latest props in a shared variable, and tests call those handlers as the real
 * list would. Before a test the profile, one contact, the settings and the messenger source are
 * made anew; after it the tree is unmounted. Unfinished work is played by rendering the hook
 * useBegunWork in a tree of its own and unmounting that to end it.
 */
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { Text } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { captureInvitationLink, launchLink } from '@/account/opening-link';
import { requestTogetherChat } from '@/chat/chat-requests';
import { DeviceCalls } from '@/chat/personal/calls/device-calls';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { applyLanguage } from '@/core/i18n/language';
import { accountChanged } from '@/model/contacts/account-listeners';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import { openAlerts, pressAlertButton } from '@/platform/alert-dialog.memory';
import { pressBack } from '@/platform/back-request.memory';
import { incomingLinks } from '@/platform/incoming-links.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { secrets } from '@/platform/secrets.memory';
import { arriveAtChat } from '@/screens/shell/arrivals';
import { openCacheSettings } from '@/screens/shell/cache-warnings';
import { createMessengerSource, MessengerProvider, type MessengerSource } from '@/screens/shell/messenger-context';
import type { HomeScreenProps, Screens } from '@/screens/shell/screen-properties';
import { goToAppHome, goToAppProfile, goToConnection } from '@/ui/kit/brand/app-home';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { coverChatWithMedia } from '@/ui/kit/windows/chat-cover';
import { entryLock, guardEntry, unlockEntry } from '../entry-lock/entry-lock';
import { Content } from './screen-router';

/**
 * Vitest lifts vi.mock above the imports, so what its factory uses has to be lifted with it. The
 * function here does nothing until the mocked hook has been rendered and has put its own setter in
 * its place.
 */
const window = vi.hoisted(() => ({ resize: (_width: number) => {} }));
vi.mock('@/platform/window-frame', async original => {
  const { useState } = await import('react');
  // The width is React state, so a resize redraws the mounted app like a turned phone. It begins
  // at 412, below the 900 that the router takes for wide, and so tests start with one pane.
  const useWindowSize = () => {
    const [width, resize] = useState(412);
    window.resize = resize;
    return { width, height: 900 };
  };
  return { ...(await original<object>()), useWindowSize };
});

/** What the home screen was given last. */
let home: HomeScreenProps;
/**
 * Counts draws of the home screen and the personal chat together; the group chat and the connect
 * screen do not add to it. It is an object so that a test can set it back to 0 after the app has
 * settled.
 */
const drawn = { count: 0 };
const screens: Screens = {
  HomeScreen(props) {
    home = props;
    drawn.count++;
    // As a search that was typed earlier.
    const [isSearching, search] = useState(true);
    // Takes “back” on the groups tab until the search has ended once. After that the request is
    // inactive and the next “back” reaches the router.
    useBackRequest(props.tab === 'groups' && isSearching, () => search(false));
    return <Text>{`home ${props.tab} ${props.externalError}`}</Text>;
  },
  NetworkChat({ contact }) {
    drawn.count++;
    // As a window that lies over the chat.
    const [card, setCard] = useState('');
    return <Text onPress={() => setCard(', card')}>{`chat with ${contact.name}${card}`}</Text>;
  },
  // Tests ask for GROUP, which begins with “group:”, and expect “group d”. The first letter is “d”
  // only if the prefix was taken off on the way here.
  GroupChat: ({ groupId }) => <Text>{`group ${groupId[0]}`}</Text>,
  ConnectScreen: ({ onReady }) => <Text onPress={() => onReady(person('c'))}>connect</Text>,
};
const [anna, boris] = [person('a'), person('b')];
const GROUP = `group:${'d'.repeat(32)}`;
let me: Awaited<ReturnType<typeof openProfile>>;
let messenger: MessengerSource;

beforeEach(async () => {
  applyLanguage('ru');
  resetDevice();
  me = await openProfile();
  await storeContacts(me, [anna]);
  await saveSettings({ displayName: 'Вера', mode: 'vps-relay' });
  messenger = createMessengerSource({ hub: hubWith({}) });
});
afterEach(cleanup);

/**
 * Holds just the parts of a Messenger that these tests reach, and the cast hides the rest from the
 * type checker; a test that needs more has to pass it in. Deleting stores an empty list whichever
 * contact is meant, so it fits tests with a single contact.
 */
function hubWith(more: Partial<Messenger>): Messenger {
  const deleteContact = () => storeContacts(me, []);
  return {
    publicKey: me.publicKey,
    calls: new DeviceCalls(new Map()),
    removal: { deleteContact },
    ...more,
  } as unknown as Messenger;
}

/**
 * Text of both panes runs together without a separator. The space in “home contacts chat with a”
 * belongs to the home screen, which ends with an empty error, and that is also why “home contacts
 * ” has a space at its end.
 */
const shown = () => document.body.textContent;
const sees = (text: string) => waitFor(() => expect(shown()).toContain(text));

/**
 * Clears the props of the previous test first, so that nothing here can pass on old ones. It ends
 * once a contact has reached the home screen, so at least one must be stored beforehand.
 */
async function openApp(): Promise<void> {
  home = {} as HomeScreenProps;
  render(
    <MessengerProvider value={messenger}>
      <Content screens={screens} />
    </MessengerProvider>,
  );
  await sees('home contacts');
  await waitFor(() => expect(home.contacts).not.toHaveLength(0));
}

// An entry that lacks its fields counts as unreadable, an absent one as a profile without a name.
test('without a name there is the way in; unreadable settings stay, and can be read again', async () => {
  const stored = keyValueStore.entries.get('roda.preferences.v1')!;
  keyValueStore.entries.set('roda.preferences.v1', '{}');
  render(<Content screens={screens} />);
  await sees('Не удалось открыть профиль');
  // Putting the entry back changes nothing on the screen by itself: the button has to start the
  // new reading.
  keyValueStore.entries.set('roda.preferences.v1', stored);
  act(() => screen.getByText('Попробовать снова').click());
  await sees('home contacts');
  // The first app must be gone before the second is rendered, because shown() reads the whole
  // body.
  cleanup();
  keyValueStore.entries.delete('roda.preferences.v1');
  render(<Content screens={screens} />);
  await sees('Создать аккаунт');
});

test('a chat covers the home screen, in a wide window it stands beside it', async () => {
  await openApp();
  act(() => home.onOpen(anna));
  expect(shown()).toBe('chat with a');
  const chat = screen.getByText('chat with a');
  // Exactly 900 is already wide. The same DOM element afterwards shows that the chat was moved
  // into the new layout and not mounted again, which would lose its state.
  act(() => window.resize(900));
  expect(shown()).toBe('home contacts chat with a');
  expect(screen.getByText('chat with a')).toBe(chat);
  act(() => home.onTabChange('groups'));
  // Changing the tab closes the chat. Beside the groups the empty pane has no text, while the
  // other tabs get the invitation that is checked next.
  expect(shown()).toBe('home groups ');
  act(() => home.onTabChange('calls'));
  expect(shown()).toContain('Больше важных разговоров');
});

test('“back” leads from a chat to its tab, from there to the first one, and then out of the app', async () => {
  await openApp();
  act(() => home.onTabChange('calls'));
  act(() => home.onOpen(anna));
  // The steps run one after another in the same app. A press that nobody takes gives false instead
  // of the text, so the third entry means that the app would be left.
  const steps = [1, 2, 3].map(() => {
    let isTaken = false;
    act(() => {
      isTaken = pressBack();
    });
    return isTaken && shown();
  });
  expect(steps).toEqual(['home calls ', 'home contacts ', false]);
});

test('“back” ends what a tab opens with before it leaves the tab', async () => {
  await openApp();
  act(() => home.onTabChange('groups'));
  // The first press ends the search and leaves the tab as it is; the second finds that request
  // gone and goes to the contacts.
  const steps = [1, 2].map(() => {
    act(() => void pressBack());
    return shown();
  });
  expect(steps).toEqual(['home groups ', 'home contacts ']);
});

test('people who have just connected come to their chat', async () => {
  await openApp();
  act(() => home.onAdd());
  // The new contact is stored before “connect” is pressed, since the router looks up an open
  // personal chat among the contacts and shows nothing for a key it does not find there.
  await storeContacts(me, [anna, person('c')]);
  act(() => screen.getByText('connect').click());
  await sees('chat with c');
});

test('a personal link leads to where people connect, and a damaged one says so', async () => {
  captureInvitationLink();
  await openApp();
  const follow = (mark: string) => act(() => incomingLinks.open(`https://rivu.example/open.html#${mark}`));
  follow('contact=half');
  expect(shown()).toContain('Приглашение не прочитано.');
  // The second one comes to that very page.
  for (const server of ['one', 'two']) {
    follow(`access=${encodeURIComponent(`{"url":"https://${server}.example"}`)}`);
    expect(shown()).toBe('connect');
    expect(launchLink()).toContain(server);
  }
  // Leaving the page drops the link as well.
  act(() => void pressBack());
  expect(launchLink()).toBeNull();
});

test('whichever comes first, a chat takes the place of an invitation only when that is left', async () => {
  captureInvitationLink();
  await openApp();
  const link = 'https://rivu.example/open.html#access=%7B%22url%22%3A%22https%3A%2F%2Fone.example%22%7D';
  const comings = [
    () => incomingLinks.open(link),
    () => arriveAtChat('a', () => messenger.current().open(anna.publicKey)),
  ];
  // Both arrivals come while work is begun, so neither may show yet. When the work ends the
  // invitation is first and the chat waits behind it, in either order. The last “back” returns to
  // the home screen, from where the second round starts.
  for (const order of [comings, comings.toReversed()]) {
    const work = renderHook(() => useBegunWork(true));
    for (const come of order) act(come);
    expect(shown()).toBe('home contacts ');
    work.unmount();
    await sees('connect');
    expect(launchLink()).toContain('one');
    act(() => void pressBack());
    await sees('chat with a');
    act(() => void pressBack());
  }
});

test('of chats that wait the last one opens, and none once somebody has chosen another', async () => {
  await storeContacts(me, [anna, boris]);
  await openApp();
  act(() => window.resize(900));
  const comings = [
    () => arriveAtChat('a', () => messenger.current().open(anna.publicKey)),
    () => arriveAtChat('d', () => requestTogetherChat({ owner: me.publicKey, id: GROUP })),
  ];
  const work = renderHook(() => useBegunWork(true));
  for (const come of comings) act(come);
  work.unmount();
  // Lets promises that are still open finish, so that a chat opening late would be seen by the
  // next line.
  await act(async () => {});
  expect(shown()).toBe('home groups group d');
  const recording = renderHook(() => useBegunWork(true));
  // Anna's chat is waiting when Boris is chosen and the question is agreed to. Once the work ends,
  // her chat must not replace his.
  act(comings[0]!);
  act(() => home.onOpen(boris));
  act(() => pressAlertButton('Удалить'));
  recording.unmount();
  await act(async () => {});
  expect(shown()).toBe('home groups chat with b');
});

test('a wish for a chat waits until the contact is there; a removed contact closes the chat', async () => {
  await openApp();
  // Boris is not a contact yet, so the wish is kept and is met as soon as he is stored. Taking him
  // out again leaves the open place without a contact, and the router forgets it.
  act(() => requestTogetherChat({ owner: me.publicKey, id: `personal:${boris.publicKey}` }));
  expect(shown()).toBe('home contacts ');
  await act(() => storeContacts(me, [anna, boris]));
  await sees('chat with b');
  await act(() => storeContacts(me, [anna]));
  await sees('home contacts');
});

test('a wish for a chat waits for the unlock', async () => {
  await secrets.set('rivu.entry-protection.v1', 'enabled', 'after-first-unlock');
  const endGuard = guardEntry();
  // The lock closes some time after guardEntry has been called. The app is opened after that, or
  // the wish could be met before there is anything to wait for.
  await waitFor(() => expect(entryLock().state).toBe('locked'));
  await openApp();
  act(() => messenger.current().open(anna.publicKey));
  expect(shown()).toBe('home contacts ');
  await act(unlockEntry);
  await sees('chat with a');
  endGuard();
});

test('a chat that is wished for comes without what lies over it, unless something is being made there', async () => {
  await openApp();
  // The card is state inside the chat, so it shows whether the chat was begun anew. The second
  // wish finds nothing over the chat and keeps the card; the third finds a cover but also begun
  // work, and keeps it too; the fourth finds the cover alone, and the card is gone.
  const wish = () => act(() => messenger.current().open(anna.publicKey));
  wish();
  fireEvent.click(screen.getByText('chat with a'));
  wish();
  expect(shown()).toBe('chat with a, card');
  const uncover = coverChatWithMedia();
  const work = renderHook(() => useBegunWork(true));
  wish();
  expect(shown()).toBe('chat with a, card');
  work.unmount();
  wish();
  expect(shown()).toBe('chat with a');
  uncover();
});

// The table is built when the file loads, before beforeEach and openApp have run. Entries that
// need home, me or messenger therefore read them inside a function, at the time of the press.
test.each<[string, string, () => void]>([
  ['a chat in the list', 'chat with b', () => home.onOpen(boris)],
  ['a tab', 'home calls ', () => home.onTabChange('calls')],
  ['the app’s name', 'home contacts ', goToAppHome],
  ['the own settings', 'home settings ', goToAppProfile],
  ['the settings of the cache', 'home settings ', () => openCacheSettings(me.publicKey)],
  ['“back”', 'home contacts ', () => void pressBack()],
  ['a chat, from a call', 'chat with b', () => messenger.current().open(boris.publicKey)],
  ['a group, from an activity', 'group d', () => requestTogetherChat({ owner: me.publicKey, id: GROUP })],
])('%s leads nobody away from what they are making before they agree', async (_, there, press) => {
  await storeContacts(me, [anna, boris]);
  await openApp();
  act(() => home.onOpen(anna));
  const work = renderHook(() => useBegunWork(true));
  act(press);
  expect(shown()).toBe('chat with a');
  act(() => pressAlertButton('Отмена'));
  expect(shown()).toBe('chat with a');
  act(press);
  act(() => pressAlertButton('Удалить'));
  expect(shown()).toBe(there);
  work.unmount();
});

test('what stays, ends in the same moment or is kept is not asked about', async () => {
  await openApp();
  act(() => home.onOpen(anna));
  const ending = renderHook(() => useBegunWork(true));
  // In a wide window the list stands beside the chat.
  act(() => home.onOpen(anna));
  expect(openAlerts).toEqual([]);
  // The tab changes and the work ends within one act, so no question may appear although the work
  // was still there when the tab was pressed.
  act(() => {
    home.onTabChange('calls');
    ending.unmount();
  });
  expect(shown()).toBe('home calls ');
  // Work begun with “device” is kept, and leaving it needs no answer.
  const kept = renderHook(() => useBegunWork(true, 'device'));
  act(() => home.onTabChange('contacts'));
  expect([shown(), openAlerts]).toEqual(['home contacts ', []]);
  kept.unmount();
});

test('what people do together opens chats of the own profile only', async () => {
  await openApp();
  act(() => requestTogetherChat({ owner: anna.publicKey, id: GROUP }));
  // One character more than a group id has makes it invalid, and the request is dropped like the
  // one for another owner.
  act(() => requestTogetherChat({ owner: me.publicKey, id: `${GROUP}0` }));
  expect(shown()).toBe('home contacts ');
  act(() => requestTogetherChat({ owner: me.publicKey, id: GROUP }));
  expect(shown()).toBe('group d');
  act(goToAppProfile);
  expect([shown(), home.settingsRequest]).toEqual(['home settings ', 'account']);
  act(goToAppHome);
  expect([shown(), home.settingsRequest]).toEqual(['home contacts ', undefined]);
  act(goToConnection);
  expect(shown()).toBe('connect');
});

test('a contact is deleted through the server, and the name changes between calls only', async () => {
  await openApp();
  // Three hubs follow one another: without one, deleting is refused; with one that is in a call,
  // the name is refused; with a fresh one, both succeed. Deleting Anna while her chat is open
  // closes that chat, too.
  act(() => messenger.change({ hub: undefined }));
  await expect(home.onDelete(anna)).rejects.toThrow('подключитесь к серверу');
  const hub = hubWith({});
  hub.calls.enter(anna.publicKey);
  act(() => messenger.change({ hub }));
  await expect(home.onSaveProfile('Ольга')).rejects.toThrow('Сначала завершите текущий звонок.');
  act(() => messenger.change({ hub: hubWith({}) }));
  await act(() => home.onSaveProfile('Ольга'));
  expect(home.settings.displayName).toBe('Ольга');
  act(() => home.onOpen(anna));
  await act(() => home.onDelete(anna));
  expect(shown()).toBe('home contacts ');
});

test('a contact who is changed shows so in the list and in the open chat', async () => {
  await openApp();
  act(() => window.resize(900));
  act(() => home.onOpen(anna));
  await act(() => home.onUpdate(anna, { name: 'Аня' }));
  // The open chat gets its contact from the current list by public key, so a new name arrives
  // there without a second visit.
  expect(home.contacts[0]?.name).toBe('Аня');
  expect(shown()).toContain('chat with Аня');
});

test('contacts that can not be read are reported, and the list stays', async () => {
  await openApp();
  keyValueStore.entries.set(`roda.contacts.v1:${me.publicKey}`, 'damaged');
  act(accountChanged);
  await sees('Не удалось открыть список собеседников');
  // The contacts that were read before stay in use when a later reading fails; they are not
  // replaced with an empty list.
  expect(home.contacts).toHaveLength(1);
});

test('what the hub changes elsewhere draws neither the home screen nor the open chat', async () => {
  await openApp();
  act(() => window.resize(900));
  act(() => home.onOpen(anna));
  drawn.count = 0;
  act(() => messenger.change());
  expect(drawn.count).toBe(0);
  // Shows that the counter does react, so the 0 above is not due to a screen that has stopped
  // drawing.
  act(() => home.onTabChange('calls'));
  expect(drawn.count).toBeGreaterThan(0);
});
