import { useEffect, useRef, useState } from 'react';
import { requestTogetherChat } from '@/chat/chat-requests';
import { watchGroups } from '@/chat/groups/runtime/use-groups';
import { providePickedNotes } from '@/chat/send-picked';
import { provideStoryNotes } from '@/chat/stories/story-job';
import { incomingShares } from '@/platform/shared-content';
import { arriveAtChat } from '@/screens/shell/arrivals';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import type { Sending } from './noted-sendings';
import { ShareSheet } from './share-sheet';
import { createSendingDesk, type SendingDesk } from './unfinished-sendings';

/**
 * Goes on with what an earlier run has left of photos, films and statuses, and asks to whom something goes that another app has
 * shared into this one. On a locked app it waits.
 */
export function SendingRuntime() {
  const messenger = useMessengerSource();
  const hub = useHub(hub => (hub?.identity ? hub : undefined));
  const isHidden = isEntryHidden(useEntryLock());
  const desk = useRef<SendingDesk>(undefined);
  const [sending, setSending] = useState<Sending>();
  useEffect(() => {
    if (!hub) return;
    const own = createSendingDesk(hub, setSending);
    desk.current = own;
    providePickedNotes(own.note);
    provideStoryNotes(own.noteStory);
    const stops = [messenger.watch(own.deliver), watchGroups(own.deliver)];
    return () => {
      for (const stop of stops) stop();
      own.close();
      providePickedNotes(undefined);
      provideStoryNotes(undefined);
      setSending(undefined);
    };
  }, [hub, messenger]);
  useEffect(() => {
    if (!hub || isHidden) return;
    // What can't be read now waits for the next look.
    const look = () => void desk.current?.look().catch(() => {});
    look();
    return incomingShares.watch(look);
  }, [hub, isHidden]);
  if (!sending || !desk.current) return null;
  const { send, discard } = desk.current;
  return (
    <ShareSheet
      key={sending.id}
      share={sending}
      onSend={async ({ kind, id, name }) => {
        await send(sending, id);
        if (!hub) return;
        const chat = { owner: hub.publicKey!, id: `${kind === 'peer' ? 'personal' : 'group'}:${id}` };
        arriveAtChat(name, () => requestTogetherChat(chat));
      }}
      onClose={() => void discard(sending)}
    />
  );
}
