/*
 * Keeps one share desk for each open hub and draws the sheet for the share that the desk asks
 * about. The desk reports through `setShare`; the user's choice goes back to it through `send` or
 * `discard`. While the hub stays, the desk also takes the notes of files picked in chats and for
 * stories.
 */
import { useEffect, useRef, useState } from 'react';
import { requestTogetherChat } from '@/chat/chat-requests';
import { watchGroups } from '@/chat/groups/runtime/use-groups';
import { providePickedNotes } from '@/chat/send-picked';
import { provideStoryNotes } from '@/chat/stories/story-job';
import { incomingShares } from '@/platform/shared-content';
import { arriveAtChat } from '@/screens/shell/arrivals';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import { createShareDesk, type ShareDesk } from './share-desk';
import type { Share } from './share-inbox';
import { ShareSheet } from './share-sheet';

/** Asks to whom something goes that another app has shared into this one. On a locked app it waits. */
export function SharedIn() {
  const messenger = useMessengerSource();
  const hub = useHub(hub => (hub?.identity ? hub : undefined));
  const isHidden = isEntryHidden(useEntryLock());
  const desk = useRef<ShareDesk>(undefined);
  const [share, setShare] = useState<Share>();
  useEffect(() => {
    if (!hub) return;
    const own = createShareDesk(hub, setShare);
    desk.current = own;
    providePickedNotes(own.note);
    provideStoryNotes(own.noteStory);
    const stops = [messenger.watch(own.deliver), watchGroups(own.deliver)];
    return () => {
      for (const stop of stops) stop();
      // Closed before the share is cleared: a closed desk no longer calls `setShare`, so a change
      // that is still being saved can't bring the sheet back.
      own.close();
      providePickedNotes(undefined);
      provideStoryNotes(undefined);
      setShare(undefined);
    };
  }, [hub, messenger]);
  // Has to stand after the effect that creates the desk: effects run in order, and the first look
  // needs `desk.current`. It runs again on unlocking, which finds what was shared meanwhile.
  useEffect(() => {
    if (!hub || isHidden) return;
    // What can't be read now waits for the next look.
    const look = () => void desk.current?.look().catch(() => {});
    look();
    return incomingShares.watch(look);
  }, [hub, isHidden]);
  if (!share || !desk.current) return null;
  const { send, discard } = desk.current;
  return (
    <ShareSheet
      key={share.id}
      share={share}
      onSend={async ({ kind, id, name }) => {
        // Resolves when the choice is noted and delivery has begun, not when everything is sent.
        // If noting fails, no chat is opened.
        await send(share, id);
        if (!hub) return;
        const chat = { owner: hub.publicKey!, id: `${kind === 'peer' ? 'personal' : 'group'}:${id}` };
        arriveAtChat(name, () => requestTogetherChat(chat));
      }}
      onClose={() => void discard(share)}
    />
  );
}
