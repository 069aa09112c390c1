import { useMemo } from 'react';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { language, t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { useMemberList, useNames, useShownPeople } from '@/screens/groups/chat/people';
import { type SharedRoom, sharedRoom } from './shared-room';

const nothing: SharedRoom = { isLoading: false };

/** What a shared card says, the room that it leads to, and who is there. */
export function useTogetherSharedCard(entry: ToolEntry) {
  const currentLanguage = language();
  const card = useMemo(() => readTogetherSharedCard(entry), [entry]);
  const room = useGroups(({ hub }) => (card ? sharedRoom(card, hub, entry.message.time) : nothing));
  const { group, chat } = room;
  const people = useShownPeople(group);
  const shortNameOf = useNames(chat, people);
  const list = useMemberList(group, people, shortNameOf);
  // Friends of friends meet there: it is said who is one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const company = useMemo(() => {
    const isStranger = (key: string) => key !== chat?.publicKey && !people[key]?.isContact;
    const nameOf = (key: string) =>
      isStranger(key) ? `${shortNameOf(key)} · ${t('нет у тебя в контактах')}` : shortNameOf(key);
    const members = list.map((one): ToolPerson => (isStranger(one.publicKey) ? { ...one, isStranger: true } : one));
    return { nameOf, members };
  }, [list, chat, people, shortNameOf, currentLanguage]);
  return { card, ...room, ...company };
}
