import { useSyncExternalStore } from 'react';
import { alertPreferences, watchAlertPreferences } from '@/ui/sounds/alert-preferences';
import { memo } from '@/ui/theme/look';
import { colors } from '@/ui/theme/themed-styles';
import { ContactGesture } from '../drag/contact-gesture';
import { ContactFace, type ContactFaceProps } from './contact-face';

type ContactCardProps = ContactFaceProps & {
  /** The buttons behind the contact are shown. */
  isRevealed: boolean;
  /** Something is being asked or stored. */
  isDisabled: boolean;
};

const soundSetting = () => alertPreferences().sound;

/** A contact of the board with all that can be done with it. It is drawn again when something of its own changes. */
export const ContactCard = memo(function ContactCard({ isRevealed, isDisabled, ...face }: ContactCardProps) {
  const isSoundOn = useSyncExternalStore(watchAlertPreferences, soundSetting);
  const { contact, sizes, place, canMove, actions } = face;
  const { publicKey, name, notificationSound = isSoundOn } = contact;
  const isArranged = place !== undefined;
  const section = sizes ? 'favorites' : 'contacts';
  return (
    <ContactGesture
      id={publicKey}
      name={name}
      group={section}
      favorite={!!sizes}
      allowHold={canMove}
      backgroundColor={sizes ? colors.contactCard : colors.contactList}
      width={sizes && (sizes.cardWidth ?? '100%')}
      editing={isArranged}
      disabled={isDisabled}
      open={isRevealed && !isArranged}
      soundEnabled={notificationSound}
      onToggleSound={() => actions.toggleSound(contact)}
      onFavorite={() => actions.changeFavorite(contact)}
      onReveal={isOpen => actions.reveal(contact, isOpen)}
      onDelete={() => actions.remove(contact, 'contact')}
      onHold={() => actions.arrange(section)}
      onDrop={target => actions.moveOnto(section, publicKey, target)}
    >
      <ContactFace {...face} />
    </ContactGesture>
  );
});
