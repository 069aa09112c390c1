/*
 * Follows a tapped notice from the phone to the chat, group or letter it opens. A fake phone hands
 * out the taps, and a fake hub writes what is asked of it into `log`, so the tests can compare the
 * order as well. Much of it is about waiting: for a history, for the groups, for the letters'
 * owner, for unfinished work or for the lock. What can't open yet stays pending, and a change in
 * the matching source makes the hook look again.
 */
import { act, cleanup, render, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearAndroidActions, pendingAndroidActions } from '@/android/reception/notification-actions';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { changeSocial, socialRuntime } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { AndroidAction } from '@/native/android-runtime';
import { provideNativeModule } from '@/native/find-module.memory';
import { secrets } from '@/platform/secrets.memory';
import { useArrivals } from '@/screens/shell/arrivals';
import { createMessengerSource, MessengerProvider, type MessengerSource } from '@/screens/shell/messenger-context';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { entryLock, guardEntry, unlockEntry } from '../entry-lock/entry-lock';
import { useWaitingArrival } from './arrival-strip';
import { useNativeNotificationOpen } from './notification-open';

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this object by then.
 */
const groups = vi.hoisted(() => ({ hub: { groups: [] as object[], conversations: new Map() }, tell: () => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  attachGroupRuntime(listener: (news: object) => void) {
    // Lets a test announce changed groups by itself. The listener also hears the present state at
    // once, when it is attached.
    groups.tell = () => listener({ hub: groups.hub, error: '' });
    groups.tell();
    return () => {};
  },
}));

/** What the phone holds, and what was done about it, in order. */
let taps: AndroidAction[];
let log: string[];
/**
 * The listener the hook registers last; calling it is the phone saying that a notice was tapped.
 */
let tapped: () => void;
let source: MessengerSource;
const dialogs = new Map<string, { initialized: boolean }>();

const openGroup = (id: string) => void log.push(`open group ${id}`);

/**
 * Shows the name of what waits as its text, so a test can read it from the page.
 */
function Router() {
  useArrivals(true);
  useNativeNotificationOpen(true, undefined, openGroup);
  return useWaitingArrival()?.name ?? 'nobody waits';
}

beforeEach(() => {
  // Pending actions are kept outside the component and would otherwise reach the next test.
  clearAndroidActions();
  taps = [];
  log = [];
  dialogs.clear();
  provideNativeModule('RuzeZivuvorIzovera', {
    addListener: (_event: string, listener: () => void) => {
      tapped = listener;
      return { remove: () => log.push('left') };
    },
    // Gives one tap at a time, and undefined once there are none.
    consumeAction: async () => taps.shift(),
  });
  const hub = {
    ...{ publicKey: 'me', server: 'online', blocked: new Set(['blocked']), dialogs, visiblePeer: 'shown' },
    histories: {
      prioritizeChatHistory(peer: string) {
        log.push(`load ${peer}`);
        return () => log.push(`loaded ${peer}`);
      },
    },
    refreshOpenedNativeChat: (peer: string) => log.push(`refresh ${peer}`),
  };
  const open = (peer?: string) => void log.push(`open ${peer}`);
  source = createMessengerSource({ hub: hub as unknown as Messenger, open });
});
afterEach(cleanup);

async function tap(...actions: Omit<AndroidAction, 'id' | 'kind'>[]): Promise<void> {
  taps = actions.map((action, place) => ({ id: String(place), kind: 'open', ...action }));
  tapped();
  // Waits until the taps have been fetched, not until they have opened; each test waits for that
  // itself.
  await waitFor(() => expect(taps).toEqual([]));
}

const openRouter = () =>
  render(
    <MessengerProvider value={source}>
      <Router />
    </MessengerProvider>,
  );

test('a tapped chat opens once its history is there, which is loaded first', async () => {
  const { unmount } = openRouter();
  dialogs.set('shown', { initialized: true });
  await tap({ peer: 'anna' }, { peer: 'blocked' }, { peer: 'shown' }, { groupId: 'group' });
  // The chat on screen opens at once and is refreshed, although anna was tapped earlier. Her
  // history isn't there, so it is loaded first. The blocked one leaves no trace.
  await waitFor(() => expect(log).toEqual(['refresh shown', 'open shown', 'load anna']));
  dialogs.set('anna', { initialized: true });
  source.change();
  // Leaves out the three entries checked above. Priority is given back after the pass over the
  // taps, so 'loaded' follows 'open'.
  expect(log.splice(0).slice(3)).toEqual(['open anna', 'loaded anna']);
  // No groups are known in this test, so that tap is kept rather than dropped.
  expect(pendingAndroidActions('open')).toMatchObject([{ groupId: 'group' }]);
  unmount();
  expect(log).toEqual(['left']);
});

test('a tapped group opens once it is known', async () => {
  const endGroups = provideGroups();
  openRouter();
  await tap({ groupId: 'group' });
  await waitFor(() => expect(pendingAndroidActions('open')).toHaveLength(1));
  expect(log).toEqual([]);
  groups.hub.groups = [{ id: 'group', state: 'active' }];
  act(groups.tell);
  expect([log, pendingAndroidActions('open')]).toEqual([['open group group'], []]);
  endGroups();
});

test('a tapped letter opens once the letters of the profile are known', async () => {
  openRouter();
  await tap({ peer: 'anna', envelopeId: 'letter' });
  await waitFor(() => expect(pendingAndroidActions('open')).toHaveLength(1));
  // The owner now equals the hub's key, and that is what the letter was waiting for.
  act(() => changeSocial({ letterOwner: 'me' }));
  expect(pendingAndroidActions('open')).toEqual([]);
  expect(socialRuntime.current()).toMatchObject({ visible: true, selectedLetter: 'anna:peer:letter' });
  act(() => changeSocial());
});

test('what was tapped waits for the end of what is being made, however many windows lie over it', async () => {
  openRouter();
  changeSocial({ letterOwner: 'me' });
  dialogs.set('anna', { initialized: true });
  const work = renderHook(() => useBegunWork(true, 'device'));
  await tap({ peer: 'anna', envelopeId: 'letter' }, { peer: 'anna' });
  // No contact is stored for anna, so the name shown is the '…' used for unknown people.
  await waitFor(() => expect(document.body.textContent).toBe('…'));
  expect([log, socialRuntime.current().visible]).toEqual([[], false]);
  work.unmount();
  await waitFor(() => expect(document.body.textContent).toBe('nobody waits'));
  // Two taps waited, the letter and then the chat. Just the later one opens when the work ends,
  // and the letter stays closed.
  expect([log, socialRuntime.current().visible]).toEqual([['open anna'], false]);
  act(() => changeSocial());
});

test('behind the lock nothing opens', async () => {
  await secrets.set('rivu.entry-protection.v1', 'enabled', 'after-first-unlock');
  const endGuard = guardEntry();
  await waitFor(() => expect(entryLock().state).toBe('locked'));
  dialogs.set('anna', { initialized: true });
  taps = [{ id: '1', kind: 'open', peer: 'anna' }];
  openRouter();
  await act(async () => {});
  // The tap hasn't even been fetched from the phone, because the hook starts listening only once
  // the lock is open.
  expect([taps.length, log]).toEqual([1, []]);
  await act(unlockEntry);
  await waitFor(() => expect(log).toEqual(['open anna']));
  endGuard();
});
