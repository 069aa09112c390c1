import { useEffect } from 'react';
import { clearNativeGroupNotifications, clearNativePeerNotifications } from '@/android/push/message-notices';
import {
  acknowledgeAndroidAction,
  drainAndroidActions,
  pendingAndroidActions,
} from '@/android/reception/notification-actions';
import { createSerialQueue } from '@/basics/serial-queue';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canOpenGroup } from '@/chat/groups/members/access';
import { useGroups, watchGroups } from '@/chat/groups/runtime/use-groups';
import { openSocial, socialRuntime } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { findContact } from '@/model/contacts/contact-book';
import { socialLetterRef } from '@/model/letters/social-letter';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { arrive, arriveAtChat } from '@/screens/shell/arrivals';
import { type MessengerSource, useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import type { ShownPlace } from './router-state';

/** The group chats, once the app has them, and how one is opened. */
type GroupPlaces = { hub: GroupHub | undefined; open: (id: string) => void };

/**
 * Opens the chats and letters whose notices were tapped, and withdraws those of the chat that is on screen when the app comes back.
 * `place` is what is on screen.
 */
export function useNativeNotificationOpen(
  isReady: boolean,
  place: ShownPlace | undefined,
  openGroup: (id: string) => void,
): void {
  const group = place?.kind === 'group' ? place.id : undefined;
  const peer = place?.kind === 'personal' ? place.contact.publicKey : undefined;
  const isShown = useSteadyHandler((chat: string) => chat === group || chat === peer);
  const messenger = useMessengerSource();
  const hub = useHub(hub => hub);
  // Not its list: a message may put that into another order, and the whole router would be drawn again.
  const groupHub = useGroups(({ hub }) => hub);
  // What opens behind the lock would count as seen.
  const isLocked = isEntryHidden(useEntryLock());
  useEffect(
    () =>
      isReady && hub && !isLocked
        ? openTappedChats(hub, messenger, { hub: groupHub, open: openGroup }, isShown)
        : undefined,
    [isReady, hub, isLocked, messenger, groupHub, openGroup, isShown],
  );
  useEffect(() => {
    if (!group || isLocked) return;
    const clear = (state: string) => state === 'active' && clearNativeGroupNotifications(group);
    clear(appState.current);
    return appState.watch(clear);
  }, [group, isLocked]);
}

function openTappedChats(
  hub: Messenger,
  messenger: MessengerSource,
  groups: GroupPlaces,
  isShown: (chat: string) => boolean,
): () => void {
  const taps = createSerialQueue();
  let hasEnded = false;
  let awaited: { peer: string; release: () => void } | undefined;

  /** The history of a chat that is to be opened is loaded before all others. */
  const prioritize = (peer: string | undefined) => {
    if (peer === awaited?.peer) return;
    awaited?.release();
    awaited = undefined;
    if (peer === undefined) return;
    const wait = { peer, release: () => {} };
    // First: the hub can change while it is being asked.
    awaited = wait;
    wait.release = hub.histories.prioritizeChatHistory(peer);
  };
  const openPending = () => {
    if (hasEnded || appState.current !== 'active') return;
    let next: string | undefined;
    const openChat = (chat: string, name: string, go: () => void) => {
      // Whoever has it before their eyes isn't led anywhere.
      if (isShown(chat) && !mediaViewerVisible()) go();
      else arriveAtChat(name, go);
    };
    for (const { id, peer, groupId, envelopeId } of pendingAndroidActions('open')) {
      if (envelopeId && peer) {
        if (socialRuntime.current().letterOwner !== hub.publicKey) continue;
        acknowledgeAndroidAction(id);
        if (hub.blocked.has(peer)) continue;
        const letter = socialLetterRef({ peer, from: 'peer', id: envelopeId });
        arrive({
          kind: 'letter',
          text: 'Конверт от «{0}» откроется, когда вы здесь закончите.',
          name: nameOf(peer),
          go: () => openSocial(peer, letter, 'together'),
        });
        continue;
      }
      if (groupId) {
        const group = groups.hub?.groups.find(each => each.id === groupId);
        if (!group) continue;
        acknowledgeAndroidAction(id);
        const canOpen = group.state === 'active' && canOpenGroup(group, groups.hub?.conversations.get(groupId));
        if (canOpen) openChat(groupId, group.title, () => groups.open(groupId));
        continue;
      }
      if (peer && isLoading(hub, peer)) {
        next ??= peer;
        continue;
      }
      acknowledgeAndroidAction(id);
      if (!peer || hub.blocked.has(peer)) continue;
      openChat(peer, nameOf(peer), () => {
        if (hub.visiblePeer === peer) hub.refreshOpenedNativeChat(peer);
        messenger.current().open(peer);
      });
    }
    prioritize(next);
  };
  const goOn = () => {
    if (pendingAndroidActions('open').length > 0) openPending();
  };
  const takeTaps = () => {
    const work = taps.run('', async () => {
      await drainAndroidActions();
      openPending();
    });
    // The next tap, or the next look at the app, tries again.
    work.catch(() => {});
  };

  const tapped = androidRuntime().addListener('notificationOpen', takeTaps);
  const ends = [
    () => tapped.remove(),
    appState.watch(state => {
      if (state !== 'active') return;
      takeTaps();
      if (hub.visiblePeer) clearNativePeerNotifications(hub.visiblePeer);
    }),
    messenger.watch(goOn),
    watchGroups(goOn),
    socialRuntime.watch(goOn),
  ];
  takeTaps();
  return () => {
    hasEnded = true;
    for (const end of ends) end();
    prioritize(undefined);
  };
}

const nameOf = (peer: string) => findContact(peer)?.name ?? '…';

/** Without a server no history is waited for: the chat shows what it can. */
function isLoading({ blocked, dialogs, server }: Messenger, peer: string): boolean {
  const isReachable = server === 'online' || server === 'checking';
  return isReachable && !blocked.has(peer) && !dialogs.get(peer)?.initialized;
}
