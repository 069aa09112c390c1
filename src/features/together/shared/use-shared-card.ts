import { useMemo } from 'react';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { useLanguage } from '@/core/i18n/use-language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { useMemberList, useNames, useShownPeople } from '@/screens/groups/chat/people';
import { type SharedRoom, sharedRoom } from './shared-room';

const nothing: SharedRoom = { isLoading: false };

/** What a shared card says, the room that it leads to, and who is there. */
export function useTogetherSharedCard(entry: ToolEntry) {
  useLanguage();
  const card = useMemo(() => readTogetherSharedCard(entry), [entry]);
  const room = useGroups(({ hub }) => (card ? sharedRoom(card, hub, entry.message.time) : nothing));
  const { group, chat } = room;
  const people = useShownPeople(group);
  const nameOf = useNames(chat, people);
  const list = useMemberList(group, people, nameOf);
  // Friends of friends meet there: it is said who is one.
  const members = useMemo(
    () =>
      list.map((one): ToolPerson => {
        const isStranger = one.publicKey !== chat?.publicKey && !people[one.publicKey]?.isContact;
        return isStranger ? { ...one, isStranger } : one;
      }),
    [list, chat, people],
  );
  return { card, ...room, nameOf, members };
}
