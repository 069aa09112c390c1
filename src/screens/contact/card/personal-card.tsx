/*
 * Shows the details of a contact, the editor or the removal window, one at a time. The details get
 * what the hub knows of the person and the files of the chat, while changes go out through the
 * callbacks of the parent. Actions that go on in the chat, such as a call or a jump to a message,
 * close the card first.
 */
import { useState } from 'react';
import { clearChat } from '@/chat/personal/changes/clear-chat';
import { setBlocked } from '@/chat/personal/messenger/blocked-contacts';
import { presenceLabel } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { clearLocalChat } from '@/model/messages/local/clear-chat';
import type { ChatMessage } from '@/model/messages/message-records';
import { canReachCall } from '@/screens/calls/place-call';
import { ContactRemoval } from '@/screens/people/removal/contact-removal';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import type { ContactActions } from '@/screens/shell/screen-properties';
import { alertPreferences } from '@/ui/sounds/alert-preferences';
import { usePersonalFiles } from '../files/use-file-host';
import { ContactDetails } from './contact-details';
import { ContactEditor } from './contact-editor';

type PersonalContactCardProps = ContactActions & {
  contact: Contact;
  /** Of the chat, live or stored; undefined while they are being read. */
  messages: readonly ChatMessage[] | undefined;
  /** Why they can't be read, translated. */
  error: string;
  /** Shows a message in the chat. */
  onLocate: (message: ChatMessage) => void;
  onForward: (messages: readonly ChatMessage[]) => void;
  /** The chat was cleared at this time. */
  onCleared: (time: number) => void;
  /** Calls them; the chat says why that failed. */
  onCall: (isVideo: boolean) => void;
  onClose: () => void;
};

/** The card of the person in a chat, with the windows that it leads to. */
export function PersonalContactCard(props: PersonalContactCardProps) {
  const { contact, messages, error, onLocate, onForward, onCleared, onCall, onClose } = props;
  const { onUpdate, onFavorite, onSound, onDelete } = props;
  const [shown, setShown] = useState<'card' | 'editor' | 'removal'>('card');
  const messenger = useMessengerSource();
  const peer = contact.publicKey;
  // Without a hub nobody counts as blocked and there is no conversation. A dialog that isn't
  // initialized yet gives no conversation either, and the presence of a blocked person is left
  // out.
  const { conversation, isBlocked, canBeCalled, presence } = useHub(hub => {
    const dialog = hub?.dialogs.get(peer);
    const isBlocked = !!hub?.blocked.has(peer);
    return {
      conversation: dialog?.initialized ? dialog.conversation : undefined,
      isBlocked,
      canBeCalled: canReachCall(hub, peer),
      presence: presenceLabel(isBlocked ? undefined : hub?.presence.get(peer), hub?.server),
    };
  });
  // Wraps a callback so that the card closes before it runs. The comma in <Value,> makes a .tsx
  // file read it as a type parameter and not as an element.
  const leaveFor = <Value,>(lead: (value: Value) => void) => {
    return (value: Value) => {
      onClose();
      lead(value);
    };
  };
  const files = usePersonalFiles({
    peer,
    conversation,
    messages,
    error,
    onLocate: leaveFor(onLocate),
    onForward: leaveFor(onForward),
  });
  // The hub is looked up at the time of the press, not kept from the last render.
  const block = (blocked: boolean) => setBlocked(messenger.current().hub, peer, blocked);

  // The early returns stay below the hooks, because React needs the same hooks in the same order
  // at each render.
  if (shown === 'editor') {
    return (
      <ContactEditor
        contact={contact}
        onSave={changes => onUpdate(contact, changes)}
        onClose={() => setShown('card')}
      />
    );
  }
  if (shown === 'removal') {
    return (
      <ContactRemoval
        request={{ contact, kind: 'contact' }}
        onConfirm={() => onDelete(contact)}
        onBlock={() => block(true)}
        onClose={() => setShown('card')}
      />
    );
  }
  return (
    <ContactDetails
      contact={contact}
      presence={contact.service === 'support' ? t('В сети') : presence}
      blocked={isBlocked}
      callDisabled={!canBeCalled}
      files={files}
      onEdit={() => setShown('editor')}
      onClose={onClose}
      actions={{
        onCall: leaveFor(onCall),
        onManage: () => setShown('removal'),
        onFavorite: () => onFavorite(contact, !contact.favorite),
        // Without a choice of its own the contact follows the general preference, and the press
        // turns round what is in effect: undefined with a general true passes false.
        onSound: () => onSound(contact, !(contact.notificationSound ?? alertPreferences().sound)),
        onUnblock: () => block(false),
        // The chat is cleared through the conversation if there is one, else in the local
        // messages. onCleared waits for the time, so it isn't called when clearing fails.
        onClearChat: async () => onCleared(await (conversation ? clearChat(conversation) : clearLocalChat(peer))),
      }}
    />
  );
}
