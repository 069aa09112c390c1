import { type ReactNode, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useStatusOf } from '@/chat/stories/use-statuses';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { ContactProfileCover } from '@/screens/people/covers/contact-cover';
import { Avatar } from '@/ui/kit/people/avatar';
import { photoLabel } from '@/ui/kit/people/avatar-picture';
import { STORY_GREEN } from '@/ui/kit/people/ring-look';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type ContactHeroProps = {
  contact: Contact;
  /** Translated. */
  presence: string;
  isBlocked: boolean;
  /** The avatar can be held, and a tap leads to the person's stories. */
  hasMenu: boolean;
  /** Instead of both: shows the photo alone. */
  onPhoto?: (() => void) | undefined;
  /** Leaves the card for the person's stories. */
  onStories: () => void;
  bar: ReactNode;
  children?: ReactNode;
};

/** The head of the contact card: who it is, before the picture that they chose. */
export function ContactHero(props: ContactHeroProps) {
  const { contact, presence, isBlocked, hasMenu, onPhoto, onStories, bar, children } = props;
  const [isCovered, setCovered] = useState(false);
  const { publicKey, name, photo } = contact;
  const onCover = isCovered && styles.onCover;
  return (
    <View>
      <SurfaceGradient radial />
      <ContactProfileCover peer={publicKey} onVisibleChange={setCovered} />
      {bar}
      <View style={[styles.person, isCovered && styles.belowCover]}>
        {onPhoto ? (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={photoLabel(name)}
            disabled={!photo}
            onPress={onPhoto}
          >
            <Avatar name={name} photo={photo} size={uiSize(188)} outlineColor={colors.surface} />
          </Pressable>
        ) : (
          <ContactAvatar contact={contact} hasMenu={hasMenu} isBlocked={isBlocked} onStories={onStories} />
        )}
        <SectionText matchIos accessibilityRole="header" numberOfLines={3} style={[looks.name, onCover]}>
          {name}
        </SectionText>
        <SectionText style={[looks.presence, onCover]}>
          {isBlocked ? t('Контакт в чёрном списке') : presence}
        </SectionText>
      </View>
      {children}
    </View>
  );
}

type ContactAvatarProps = Pick<ContactHeroProps, 'contact' | 'hasMenu' | 'isBlocked' | 'onStories'>;

/** Without stories a tap opens the menu of the photo, as a long press always does. */
function ContactAvatar({ contact, hasMenu, isBlocked, onStories }: ContactAvatarProps) {
  const { publicKey, name, photo, profilePhoto } = contact;
  const status = useStatusOf(publicKey);
  const hasStories = !isBlocked && status !== undefined;
  return (
    <Avatar
      name={name}
      photo={photo}
      profilePhoto={profilePhoto}
      size={uiSize(116)}
      outlineColor={hasStories && status === 'unseen' ? STORY_GREEN : colors.surface}
      peer={hasMenu ? publicKey : undefined}
      onPress={hasStories ? onStories : undefined}
    />
  );
}

const looks = themedStyles(() => ({
  name: { fontSize: uiSize(25), lineHeight: uiSize(29), fontWeight: '700', textAlign: 'center', color: colors.ink },
  presence: { fontSize: uiSize(14), lineHeight: uiSize(19), textAlign: 'center', color: colors.muted },
}));

const styles = StyleSheet.create({
  person: { alignItems: 'center', gap: uiSize(6), paddingHorizontal: uiSize(20), paddingBottom: uiSize(16) },
  // The bar lies over the picture, and the person at its lower edge.
  belowCover: { paddingTop: uiSize(96) },
  onCover: { color: '#ffffff' },
});
