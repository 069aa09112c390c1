/*
 * Fills the common header bar for a personal chat: name, photo, a line about presence, and the
 * call buttons. Presence and reachability are read from the hub in small components of their own,
 * while the contact and the typing state come from the caller. Service contacts get neither call
 * buttons nor an author key.
 */
import { presenceLabel } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { canReachCall } from '@/screens/calls/place-call';
import { useHub } from '@/screens/shell/messenger-context';
import { HeaderBar, HeaderButton, HeaderLine, type HeaderWays } from '../frame/header-bar';

/**
 * The ways are passed on to the bar untouched. They are spread first, so the props set here win
 * over equal names.
 */
type ChatHeaderProps = HeaderWays & {
  contact: Contact;
  isTyping: boolean;
  onCall: (isVideo: boolean) => void;
};

/** Who the other one is, and whether they are there. */
export function ChatHeader({ contact, isTyping, onCall, ...ways }: ChatHeaderProps) {
  return (
    <HeaderBar
      {...ways}
      backLabel={t('К списку собеседников')}
      profileLabel={t('Профиль контакта')}
      name={contact.name}
      photo={contact.photo || contact.profilePhoto}
      author={contact.service ? undefined : contact.publicKey}
      below={<Presence contact={contact} isTyping={isTyping} />}
      buttons={!contact.service && <CallButtons peer={contact.publicKey} onCall={onCall} />}
    />
  );
}

/** Drawn by itself: somebody's coming and going is no reason to draw the chat again. */
function Presence({ contact, isTyping }: { contact: Contact; isTyping: boolean }) {
  const { publicKey, service } = contact;
  const label = useHub(hub => {
    // For a blocked contact the presence is withheld, so the label is made as if none were known.
    const presence = hub?.blocked.has(publicKey) ? undefined : hub?.presence.get(publicKey);
    return presenceLabel(presence, hub?.server);
  });
  // Typing goes before everything else. The support is shown as online whatever the hub says.
  return (
    <HeaderLine isLively={isTyping}>
      {isTyping ? t('пишет сообщение') : service === 'support' ? t('В сети') : label}
    </HeaderLine>
  );
}

function CallButtons({ peer, onCall }: { peer: string; onCall: (isVideo: boolean) => void }) {
  // Both buttons depend on the same answer, and they stay visible but disabled while the peer
  // can't be reached.
  const isReachable = useHub(hub => canReachCall(hub, peer));
  return (
    <>
      <HeaderButton label={t('Видеозвонок')} icon="video" disabled={!isReachable} onPress={() => onCall(true)} />
      <HeaderButton
        label={t('Позвонить')}
        icon="phone"
        size={22}
        disabled={!isReachable}
        onPress={() => onCall(false)}
      />
    </>
  );
}
