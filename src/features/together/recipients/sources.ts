import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canWriteGroup } from '@/chat/groups/members/access';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import type { OpenChat } from '@/chat/open-chat';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { t } from '@/core/i18n/language';
import { isPerson } from '@/model/contacts/contact-record';
import { companyOf } from '@/model/messages/groups/group-record';
import type { ToolPerson } from '@/screens/chat/tools/chat-tool';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** A chat in which people can do something together. */
export type TogetherSource = {
  /** The `target` of the chat. */
  id: string;
  name: string;
  chat: OpenChat;
  /** Also the user. */
  participants: readonly ToolPerson[];
  writable: boolean;
};

/** Contacts first, then groups. `withRooms` gives those groups too that talk about one thing, and are listed nowhere. */
function togetherSources(
  hub: Messenger | undefined,
  groups: GroupHub | undefined,
  withRooms = false,
): TogetherSource[] {
  if (!hub?.publicKey) return [];
  const own = { publicKey: hub.publicKey, name: t('Вы') };
  const sources: TogetherSource[] = [];
  for (const [publicKey, { contact, conversation: chat, initialized }] of hub.dialogs) {
    if (!initialized || hub.blocked.has(publicKey) || !isPerson(contact)) continue;
    const { name, photo } = contact;
    sources.push({ id: chat.target, name, chat, participants: [own, { publicKey, name, photo }], writable: true });
  }
  if (groups?.publicKey !== own.publicKey) return sources;
  for (const group of groups.groups) {
    const chat = groups.conversations.get(group.id);
    if (!chat || group.state !== 'active' || (group.purpose && !withRooms)) continue;
    const participants = group.members.map(({ publicKey, name, photo, joinedAt }) => {
      const contact = hub.dialogs.get(publicKey)?.contact;
      return publicKey === own.publicKey
        ? { ...own, joinedAt }
        : { publicKey, name: contact?.name ?? name, photo: contact?.photo ?? photo, joinedAt };
    });
    const writable = canWriteGroup(group) && !chat.readOnly;
    const name = group.purpose ? companyOf(participants, own.publicKey) : group.title;
    sources.push({ id: chat.target, name, chat, participants, writable });
  }
  return sources;
}

/** The same function for good: it reads the chats as they are when it is called. */
export function useTogetherSourceGetter(): (withRooms?: boolean) => TogetherSource[] {
  const { current } = useMessengerSource();
  return useSteadyHandler((withRooms = false) => togetherSources(current().hub, retainedGroupRuntime(), withRooms));
}

/** The chats as they are now. The screen is drawn again with every change of any of them. */
export function useTogetherSources(withRooms = false): TogetherSource[] {
  const { hub } = useMessenger();
  return togetherSources(hub, useGroups().hub, withRooms);
}
