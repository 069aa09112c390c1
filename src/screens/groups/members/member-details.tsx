import { useRef, useState } from 'react';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { presenceLabel } from '@/chat/presence-labels';
import { failureText } from '@/core/i18n/failure-text';
import { useContact } from '@/model/contacts/use-account';
import { placeCall } from '@/screens/calls/place-call';
import { ContactDetails } from '@/screens/contact/card/contact-details';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { connectGroupContact } from './connect-member';
import { leaseGroupProfile } from './group-profile';

type GroupContactDetailsProps = {
  hub: GroupHub;
  groupId: string;
  publicKey: string;
  name: string;
  onClose: () => void;
  /** Something begins that leads away from here; without it the card just closes. */
  onNavigate?: () => void;
  /** Takes a text for the user, still to be translated, also when the card has closed. */
  onError: (text: string) => void;
};

/** The card of somebody in a group, who needn't be a contact. */
export function GroupContactDetails(props: GroupContactDetailsProps) {
  const { hub, groupId, publicKey, name, onClose, onNavigate = onClose, onError } = props;
  const [profile] = useState(() => leaseGroupProfile(hub));
  const isActing = useRef(false);
  const isShown = useShown();
  const [isConnecting, setConnecting] = useState(false);
  const messenger = useMessengerSource();
  const { isConnected, isBlocked, isCalling, presence } = useHub(personal => {
    const isBlocked = !!personal?.blocked.has(publicKey);
    const isConnected = !!personal?.dialogs.has(publicKey);
    return {
      isConnected,
      isBlocked,
      isCalling: !!personal?.calls.active,
      // Of somebody who is no contact the server tells this device nothing.
      presence: presenceLabel(
        isBlocked ? undefined : personal?.presence.get(publicKey),
        isConnected ? personal?.server : undefined,
      ),
    };
  });
  const known = useContact(publicKey);
  const { isMember, photo } = useGroups(() => {
    const group = hub.groups.find(({ id }) => id === groupId);
    const member = group?.members.find(member => member.publicKey === publicKey);
    return { isMember: member !== undefined, photo: member?.photo };
  });
  const contact = (isConnected && known) || { publicKey, name, photo, mode: 'vps-relay' as const };
  const isSelf = publicKey === hub.publicKey;
  // The group makes contacts of its members alone: nobody gets to somebody who has left it.
  const canWrite = !isSelf && (isConnected || isMember);

  const act = async (action: () => Promise<void>, isLong = false) => {
    if (isActing.current) return;
    isActing.current = true;
    // Over the chat of the group, where all would land that is typed for this person meanwhile, the card stays.
    if (isLong) setConnecting(true);
    else onNavigate();
    try {
      await profile.check();
      await action();
    } catch (failure) {
      onError(failureText(failure));
    } finally {
      isActing.current = false;
      if (isLong && isShown.current) onNavigate();
    }
  };
  const isDialogKnown = () => !!messenger.current().hub?.dialogs.has(publicKey);
  const openChat = async () => {
    if (!isDialogKnown()) {
      await connectGroupContact(hub, groupId, publicKey, profile);
      // Whoever has closed the card meanwhile may be writing elsewhere.
      if (!isShown.current) return;
    }
    messenger.current().open(publicKey);
  };
  const call = async (isVideo: boolean) => {
    if (!isDialogKnown()) throw new Error('Диалог не готов.');
    const failure = await placeCall(messenger.current(), publicKey, isVideo);
    if (failure) throw new Error(failure);
  };
  return (
    <ContactDetails
      contact={contact}
      presence={presence}
      blocked={isBlocked}
      callDisabled={!isConnected || isSelf || !!contact.service || isBlocked || isCalling}
      groupMember={{
        connected: isConnected,
        self: isSelf,
        onOpenChat: canWrite ? () => void act(openChat, !isDialogKnown()) : undefined,
        isConnecting,
        onCall: isVideo => void act(() => call(isVideo)),
      }}
      onClose={onClose}
    />
  );
}
