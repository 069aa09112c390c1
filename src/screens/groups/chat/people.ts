import { useMemo, useRef } from 'react';
import { hasSameMembers } from '@/basics/same-members';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { language, t } from '@/core/i18n/language';
import { useContacts } from '@/model/contacts/use-account';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';
import type { ToolChat } from '@/screens/chat/tools/chat-tool';

/** Somebody as a group shows them: whoever is also a contact goes by that name and photo. */
export type ShownPerson = {
  name: string;
  photo: string | undefined;
  profilePhoto: string | undefined;
  /** Only members have one. */
  colorIndex: number | undefined;
  isContact: boolean;
};

export type ShownPeople = { readonly [publicKey: string]: ShownPerson };

const nobody: readonly GroupMember[] = [];

/** The members of a group, and all contacts: one may have written in it. The same record as long as nothing of it changes. */
export function useShownPeople(group: Group | undefined): ShownPeople {
  const { value: contacts } = useContacts();
  const members = group?.members ?? nobody;
  const last = useRef<{ [publicKey: string]: ShownPerson }>({});
  return useMemo(() => {
    const shown: { [publicKey: string]: ShownPerson } = {};
    const show = (publicKey: string, person: ShownPerson) => {
      const before = last.current[publicKey];
      shown[publicKey] = before && hasSameMembers(before, person) ? before : person;
    };
    const known = new Map(contacts?.map(contact => [contact.publicKey, contact]));
    for (const { publicKey, name, photo, profilePhoto } of known.values()) {
      show(publicKey, { name, photo: photo || profilePhoto, profilePhoto, colorIndex: undefined, isContact: true });
    }
    for (const { publicKey, name, photo, colorIndex } of members) {
      const contact = known.get(publicKey);
      show(publicKey, {
        name: contact?.name || name,
        photo: contact?.photo || contact?.profilePhoto || photo,
        profilePhoto: photo,
        colorIndex,
        isContact: contact !== undefined,
      });
    }
    if (!hasSameMembers(last.current, shown)) last.current = shown;
    return last.current;
  }, [members, contacts]);
}

export type NameOf = (publicKey: string, known?: string | null) => string;

/** Names people, also those who have left: `known` is a name that came with the key. */
export function useNames(chat: GroupConversation | undefined, people: ShownPeople): NameOf {
  const currentLanguage = language();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  return useMemo(
    () => (publicKey, known) => {
      if (publicKey === chat?.publicKey) return t('Вы');
      const written = () => chat?.messages.findLast(message => message.author === publicKey && message.authorName);
      return people[publicKey]?.name || known || written()?.authorName || t('Бывший участник');
    },
    [chat, people, currentLanguage],
  );
}

/** The members, as the tools of the chat know them. */
export function useMemberList(group: Group | undefined, people: ShownPeople, nameOf: NameOf): ToolChat['people'] {
  const members = group?.members ?? nobody;
  return useMemo(
    () =>
      members.map(({ publicKey, joinedAt }) => ({
        publicKey,
        name: nameOf(publicKey),
        photo: people[publicKey]?.photo,
        joinedAt,
      })),
    [members, people, nameOf],
  );
}
