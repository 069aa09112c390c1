/*
 * Renders nothing; its two effects tie the system's share sheet to the account that is open. The
 * first turns changes of the profile, the entry protection and the accounts into a new `wake`. The
 * second runs on `wake` and on what it reads from the hooks: it gives the share context a fresh
 * description, and then, with an open hub in a visible app without a call, starts an import.
 * Without the native module neither does anything.
 */
import { useEffect, useMemo, useState } from 'react';
import { entryProtectionEnabled, loadEntryProtection, watchEntryProtection } from '@/android/entry-protection';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { language } from '@/core/i18n/language';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import type { Group } from '@/model/messages/groups/group-record';
import { systemShareNative } from '@/native/system-share';
import { useCallBusy, useHub } from '@/screens/shell/messenger-context';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { themePreference } from '@/ui/theme/theme-preference';
import { createShareContext, shareContacts } from './share-context';
import { createShareImport } from './share-import';

const RETRY_MS = 60_000;
/**
 * One shared array: a new `[]` from the selector would be another value each time, and the second
 * effect depends on `groups`.
 */
const NONE: readonly Group[] = [];

/** Keeps the system's share sheet up to date, and brings what was shared there into the chats. */
export function SystemShareRuntime({ enabled }: { enabled: boolean }): null {
  const native = systemShareNative();
  const share = useMemo(
    () => native && { context: createShareContext(native), imports: createShareImport(native) },
    [native],
  );
  const currentLanguage = language();
  const theme = themePreference();
  const isVisible = useAppVisible();
  const hub = useHub(hub => hub?.identity && hub);
  const isCalling = useCallBusy();
  // A record by place: it stays the same until one of them changes.
  const contacts = useHub(hub => (native && hub ? { ...shareContacts(hub) } : undefined));
  const groups = useGroups(({ hub }) => (native && hub ? hub.groups : NONE));
  const [wake, setWake] = useState(0);
  useEffect(() => {
    if (!native) return;
    loadEntryProtection().catch(() => {});
    const changed = () => setWake(last => last + 1);
    const stops = [nativeProfile.watch(changed), watchEntryProtection(changed), watchAccountChanges(changed)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [native]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them is a reason to look once more
  useEffect(() => {
    if (!share) return;
    const { context, imports } = share;
    const isOpen = () => nativeProfile.ready() && !nativeProfile.isSignedOut();
    const isSignedIn = enabled && isOpen();
    const open = isSignedIn ? hub : undefined;
    const isProtected = entryProtectionEnabled();
    // Comes before the early return, so that a sign-out also reaches the context, with no hub and
    // no contacts.
    context.update({
      ...{ isSignedIn, hub: open, groups, language: currentLanguage, theme, isProtected },
      contacts: open ? shareContacts(open) : [],
    });
    if (!open || !isVisible || isCalling) return;

    let isLatest = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Asked while the import is running: closing the profile or a starting call counts at once,
    // before React has drawn again and run the cleanup.
    const isCurrent = () => isLatest && isOpen() && !open.closed && !open.calls.isCalling;
    imports.run(open, isCurrent, context.settled).then(
      isLeft => {
        // What is left over gets another try after a minute, by way of `wake`. A run that rejects
        // sets no timer and waits for the next change.
        if (isLeft && isLatest) timer = setTimeout(() => setWake(last => last + 1), RETRY_MS);
      },
      () => {},
    );
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [share, enabled, hub, contacts, groups, currentLanguage, theme, wake, isVisible, isCalling]);
  return null;
}
