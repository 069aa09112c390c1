import { useMemo } from 'react';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { readTogetherSharedCard } from '@/model/activities/shared-cards/card-text';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { useNames, useShownPeople } from '@/screens/groups/chat/people';
import { type SharedRoom, sharedRoom } from './shared-room';

const nothing: SharedRoom = { isLoading: false };

/** What a shared card says, the room that it leads to, and who is there. */
export function useTogetherSharedCard(entry: ToolEntry) {
  const language = useLanguage();
  const card = useMemo(() => readTogetherSharedCard(entry), [entry]);
  const room = useGroups(({ hub }) => (card ? sharedRoom(card, hub, entry.message.time) : nothing));
  const { group, chat } = room;
  const people = useShownPeople(group);
  const knownName = useNames(chat, people);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const names = useMemo(() => {
    // Friends of friends meet there: it is said who is one.
    const nameOf = (key: string) =>
      people[key]?.isContact || key === chat?.publicKey
        ? knownName(key)
        : `${knownName(key)} · ${t('нет у тебя в контактах')}`;
    const members: ToolPerson[] = (group?.members ?? []).map(({ publicKey }) => {
      return { publicKey, name: nameOf(publicKey), photo: people[publicKey]?.photo };
    });
    return { nameOf, members };
  }, [group, chat, people, knownName, language]);
  return { card, ...room, ...names };
}
