/*
 * Draws a person's round picture: the photo if there is one, or else initials on a background
 * chosen from the name. Colour and initials are worked out from the name alone, with nothing
 * stored, so the same name gives the same picture anywhere. The label is exported because the
 * avatar that reacts to touch names its button with it.
 */
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { memo } from '../../theme/look';
import { colors } from '../../theme/themed-styles';
import { AppText } from '../text/app-text';
import { uiSize } from '../text/ui-scale';

/**
 * The order and the number of colours decide who gets which; changing either recolours people.
 */
const BACKGROUNDS = ['#d7edff', '#ede1fa', '#dff2ee', '#fce6d5'] as const;
/**
 * The share of the diameter that the letters take: 100 gives a font size of 37.
 */
const INITIALS = 0.37;

/** The same colour for a name on every device. */
export function avatarColor(name: string): string {
  // "Anna" adds up to 65 + 110 + 110 + 97 = 382, and 382 % 4 = 2 picks the third colour. An empty
  // name gives 0 and so the first.
  const sum = [...name].reduce((total, character) => total + character.charCodeAt(0), 0);
  return BACKGROUNDS[sum % BACKGROUNDS.length]!;
}

/** The first characters of the first two words. */
export function avatarInitials(name: string): string {
  // Splitting an empty name yields one empty word, hence the fallback to '' below. Spreading a
  // word keeps an emoji whole, where `word[0]` would cut it in half.
  const words = name.trim().split(/\s+/).slice(0, 2);
  return words
    .map(word => [...word][0] ?? '')
    .join('')
    .toUpperCase();
}

export function photoLabel(name: string): string {
  return t('Фото: ') + name;
}

type AvatarPictureProps = {
  name: string;
  /**
   * An empty text counts as no photo and brings the initials.
   */
  photo?: string;
  large?: boolean;
  /** The diameter in units of the screen. */
  size?: number;
  outlineColor?: string;
};

/** The round picture alone, which nobody can touch. */
export const AvatarPicture = memo(function AvatarPicture(props: AvatarPictureProps) {
  // The default sizes are scaled here, but a given `size` is used as it is. The border follows
  // `large` even then.
  const { name, photo, large = false, size = uiSize(large ? 168 : 52), outlineColor = colors.surface } = props;
  const circle = {
    width: size,
    height: size,
    borderRadius: size / 2,
    borderWidth: uiSize(large ? 4 : 2),
    borderColor: outlineColor,
    backgroundColor: avatarColor(name),
  };
  return (
    <View style={[styles.circle, circle]}>
      {photo ? (
        <Image source={{ uri: photo }} accessibilityLabel={photoLabel(name)} resizeMode="cover" style={styles.photo} />
      ) : (
        <AppText
          aria-hidden
          importantForAccessibility="no-hide-descendants"
          allowFontScaling={false}
          numberOfLines={1}
          style={[styles.initials, { fontSize: size * INITIALS, color: colors.avatarInk }]}
        >
          {avatarInitials(name)}
        </AppText>
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  circle: { flexShrink: 0, alignItems: 'center', justifyContent: 'center', overflow: 'hidden' },
  photo: { width: '100%', height: '100%' },
  initials: { fontWeight: '600' },
});
