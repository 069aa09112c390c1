import { useState } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { canWriteGroup } from '@/chat/groups/members/access';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { locale } from '@/core/i18n/language';
import { useContacts } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';

/** A chat to which messages can be forwarded: that of a contact, by their key, or a group. */
export type ForwardTarget = { kind: 'peer' | 'group'; id: string; name: string; photo?: string | undefined };

/** Every chat but the one that the messages are in, by name. */
export function useForwardTargets(from?: Pick<ForwardTarget, 'kind' | 'id'>): ForwardTarget[] {
  const { value: contacts = [] } = useContacts();
  const { groups = [], conversations } = useGroups(({ hub }) => ({
    groups: hub?.groups,
    conversations: hub?.conversations,
  }));
  const blocked = useHub(hub => hub?.blocked);
  const people = contacts
    .filter(({ service, publicKey }) => !service && !blocked?.has(publicKey))
    .map(({ publicKey: id, name, photo }): ForwardTarget => ({ kind: 'peer', id, name, photo }));
  const rooms = groups
    .filter(group => !group.purpose && canWriteGroup(group) && conversations?.has(group.id))
    .map(({ id, title: name, photo }): ForwardTarget => ({ kind: 'group', id, name, photo }));
  const names = new Intl.Collator(locale());
  return [...people, ...rooms]
    .filter(({ kind, id }) => kind !== from?.kind || id !== from.id)
    .sort((one, other) => names.compare(one.name, other.name));
}

/** The chat that was chosen, for as long as it is there. */
export function useChosenTarget(
  targets: readonly ForwardTarget[],
): [chosen: ForwardTarget | undefined, choose: (target: ForwardTarget) => void] {
  const [chosen, choose] = useState<ForwardTarget>();
  return [targets.find(({ id }) => id === chosen?.id), choose];
}

/** Undefined while the chat isn't ready. */
export function chatOfTarget(
  { kind, id }: Pick<ForwardTarget, 'kind' | 'id'>,
  hub: Messenger | undefined,
): Conversation | GroupConversation | undefined {
  if (kind === 'group') return retainedGroupRuntime()?.conversations.get(id);
  const dialog = hub?.dialogs.get(id);
  return dialog?.initialized ? dialog.conversation : undefined;
}
