/*
 * Draws the app's name as vector letters with three strokes at its right end, and makes it a
 * button if wanted. `BrandText` picks the word and the final size; `ReferenceRivu` turns the size
 * into a scale for the drawing and picks flat or flowing letters by the theme. Letters and rays
 * are two drawings laid over each other, which fit only because both use the same scale and the
 * same middle.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { type Language, language } from '@/core/i18n/language';
import { memo } from '../../theme/look';
import { themePreference } from '../../theme/theme-preference';
import { colors } from '../../theme/themed-styles';
import { hasDarkHeader } from '../../theme/themes';
import { warmContrastRatio } from '../../theme/warm-palette';
import { Path, Svg } from '../icons/svg';
import { uiSize } from '../text/ui-scale';
import { goToAppHome } from './app-home';
import { brandName } from './brand-name';
import { FlowingLetters } from './flowing-letters';
import { type Brand, rivuBrandArtwork, rivuBrandOrange, rivuBrandSolid } from './wordmark-artwork';

const TYPE_SIZE = 112;
const LINE = 1.2;
/** Room at the right end, for the rays. */
const MARGIN = 10;

type BrandTextProps = {
  /**
   * Size of the type before the factor below, not the height of the line.
   */
  size?: number;
  /** Pressed, it leads to the list of chats. */
  interactive?: boolean;
  /**
   * Takes the factor 1.13 in place of 1.05, whatever the platform. Without effect beside
   * `matchIos`.
   */
  enlargeAndroid?: boolean;
  /** Exactly as large as `size` says. */
  matchIos?: boolean;
  /** On the bar at the top, which is dark in some themes. */
  onHeader?: boolean;
  locale?: Language;
};

/** The name of the app, as it is called in the language of the interface or in `locale`. */
export const BrandText = memo(function BrandText(props: BrandTextProps) {
  const { size = 36, interactive = true, enlargeAndroid = true, matchIos = false, onHeader, locale } = props;
  const brand = brandName(locale ?? language());
  // With the default size of 36 this gives 36, 40.68 or 37.8.
  const factor = matchIos ? 1 : enlargeAndroid ? 1.13 : 1.05;
  const wordmark = <ReferenceRivu size={size * factor} brand={brand} onHeader={onHeader} />;
  // Inside something that is pressed itself, such as `HomeLogo`, a second button would take the
  // press away from it.
  if (!interactive) return wordmark;
  return (
    <Pressable accessibilityRole="button" accessibilityLabel={brand} onPress={goToAppHome}>
      {wordmark}
    </Pressable>
  );
});

type ReferenceRivuProps = { size: number; brand?: Brand } & Pick<BrandTextProps, 'onHeader'>;

export function ReferenceRivu({ size, brand = 'Rivu', onHeader = false }: ReferenceRivuProps) {
  const theme = themePreference();
  const { box, outline, rays } = rivuBrandArtwork(brand);
  const [left, top, width, height] = box;
  // What one unit of the drawing measures on the screen; letters and line both grow from it.
  const unit = uiSize(size) / TYPE_SIZE;
  // The rays of Rivu reach to 186.2 + 14.3 = 200.5, and half their stroke adds 1.75. That is more
  // than the word's 192.8, but less than the 202.8 with the margin.
  const line = { width: (width + MARGIN) * unit, height: uiSize(size * LINE) };
  const letters = { width: width * unit, height: height * unit };
  // Puts the middle of the line at the middle of the letters: -78 + 39 - 67.2 = -106.2. The rays
  // of Vodudi need that room, since they rise to about -94.6, above the letters' top at -78.
  const lineTop = top + height / 2 - (TYPE_SIZE * LINE) / 2;
  // Counts only for the flat letters: where the light blue has too little contrast with its
  // ground, they take the theme's blue.
  const isReadable = warmContrastRatio(rivuBrandSolid, onHeader ? colors.header : colors.background) >= 2;
  return (
    <View accessibilityRole="text" accessibilityLabel={brand} testID="reference-rivu-brand" style={[styles.line, line]}>
      {hasDarkHeader(theme) ? (
        <Svg {...letters} viewBox={box.join(' ')}>
          <Path d={outline} fill={isReadable ? rivuBrandSolid : colors.blue} fillRule="evenodd" />
        </Svg>
      ) : (
        <FlowingLetters {...letters} box={box} outline={outline} />
      )}
      <Svg {...line} viewBox={`${left} ${lineTop} ${width + MARGIN} ${TYPE_SIZE * LINE}`} style={styles.rays}>
        <Path d={rays} fill="none" stroke={rivuBrandOrange} strokeWidth={3.5} strokeLinecap="round" />
      </Svg>
    </View>
  );
}

/**
 * The line centres the letters vertically, as `lineTop` assumes. The rays cover the whole line and
 * must let presses through.
 */
const styles = StyleSheet.create({
  line: { justifyContent: 'center' },
  rays: { position: 'absolute', top: 0, left: 0, pointerEvents: 'none' },
});
