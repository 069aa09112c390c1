import { useEffect } from 'react';
import { clearLaunch } from '@/account/opening-link';
import { watchTogetherChat } from '@/chat/chat-requests';
import type { Contact } from '@/model/contacts/contact-record';
import type { readLaunch } from '@/net/api/access/launch-link';
import { arrive, useArrivals } from '@/screens/shell/arrivals';
import { watchCacheSettingsNavigation } from '@/screens/shell/cache-warnings';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import { watchAppHome } from '@/ui/kit/brand/app-home';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import { useNativeNotificationOpen } from './notification-open';
import type { ShownPlace } from './router-state';
import type { Ways } from './ways';

type Surroundings = {
  /** Whoever is still registering has nowhere to go. */
  hasSettings: boolean;
  contacts: readonly Contact[];
  /** What is on screen. */
  chat: ShownPlace | undefined;
  /** What the link that opened the app brings. */
  launch: ReturnType<typeof readLaunch>;
};

/** Goes where something outside of the screens leads: a link, a notice that was tapped, or another part of the app. */
export function useWaysFromElsewhere(ways: Ways, { hasSettings, contacts, chat, launch }: Surroundings): void {
  const { connect, goHome, openContact, openGroup, tell } = ways;
  const messenger = useMessengerSource();
  // What opens behind the lock would count as seen.
  const isLocked = isEntryHidden(useEntryLock());

  useEffect(() => {
    const { access, error } = launch;
    if (!hasSettings || !(access || error)) return;
    if (error) {
      tell(error);
      clearLaunch();
    }
    if (!access) return;
    const text = 'Приглашение откроется, когда вы здесь закончите.';
    return arrive({ kind: 'invitation', text, go: () => connect({ initialAccess: access }) });
  }, [launch, hasSettings, connect, tell]);

  // A wish for a contact that is still unknown waits until they are there.
  const wish = useMessenger(({ navigate }) => navigate);
  const isKnown = contacts.some(({ publicKey }) => publicKey === wish);
  useEffect(() => {
    if (wish === undefined || !isKnown || isLocked) return;
    messenger.current().open(undefined);
    openContact(wish);
  }, [wish, isKnown, isLocked, openContact, messenger]);

  useArrivals(hasSettings && !isLocked, chat?.kind === 'connection' && chat.initialAccess !== undefined);
  useNativeNotificationOpen(hasSettings, chat, openGroup);

  useEffect(
    () =>
      watchTogetherChat(({ owner, id }) => {
        const { hub, open } = messenger.current();
        if (owner !== hub?.publicKey) return;
        const key = id.slice(id.indexOf(':') + 1);
        if (id.startsWith('personal:')) return open(key);
        openGroup(key);
      }),
    [messenger, openGroup],
  );

  useEffect(
    () =>
      watchAppHome(target => {
        if (!hasSettings) return;
        if (target === 'connection') connect();
        else if (target === 'profile') goHome('settings', 'account');
        else goHome();
      }),
    [hasSettings, connect, goHome],
  );

  useEffect(
    () =>
      watchCacheSettingsNavigation(owner => {
        if (owner === messenger.current().hub?.publicKey && hasSettings) goHome('settings', 'security');
      }),
    [messenger, hasSettings, goHome],
  );
}
