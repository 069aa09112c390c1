import { useMemo, useRef } from 'react';
import { hasSameMembers } from '@/basics/same-members';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { useContacts } from '@/model/contacts/use-account';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';

/** A member as the chat shows them: somebody who is also a contact goes by that name and photo. */
export type ShownMember = {
  name: string;
  photo: string | undefined;
  profilePhoto: string | undefined;
  colorIndex: number;
  isContact: boolean;
};

export type ShownMembers = { readonly [publicKey: string]: ShownMember };

const nobody: readonly GroupMember[] = [];

/** The same record as long as nothing of it changes. */
export function useShownMembers(group: Group | undefined): ShownMembers {
  const { value: contacts } = useContacts();
  const members = group?.members ?? nobody;
  const last = useRef<{ [publicKey: string]: ShownMember }>({});
  return useMemo(() => {
    const known = new Map(contacts?.map(contact => [contact.publicKey, contact]));
    const shown = Object.fromEntries(
      members.map(({ publicKey, name, photo, colorIndex }) => {
        const contact = known.get(publicKey);
        const member: ShownMember = {
          name: contact?.name || name,
          photo: contact?.photo || contact?.profilePhoto || photo,
          profilePhoto: photo,
          colorIndex,
          isContact: contact !== undefined,
        };
        const before = last.current[publicKey];
        return [publicKey, before && hasSameMembers(before, member) ? before : member];
      }),
    );
    if (!hasSameMembers(last.current, shown)) last.current = shown;
    return last.current;
  }, [members, contacts]);
}

export type NameOf = (publicKey: string, known?: string | null) => string;

/** Names people, also those who have left: `known` is a name that came with the key. */
export function useNames(chat: GroupConversation | undefined, members: ShownMembers): NameOf {
  const language = useLanguage();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  return useMemo(
    () => (publicKey, known) => {
      if (publicKey === chat?.publicKey) return t('Вы');
      const written = () => chat?.messages.findLast(message => message.author === publicKey && message.authorName);
      return members[publicKey]?.name || known || written()?.authorName || t('Бывший участник');
    },
    [chat, members, language],
  );
}
