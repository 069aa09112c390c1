/*
 * Shows the palette of the chosen theme as one strip for each surface, with the colours used on
 * that surface written out in themselves. The pairs come from a table typed by the palette's keys,
 * so a renamed colour stops the table from compiling. A pair that the app begins to use has to be
 * added there by hand to be seen.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { AppText } from '@/ui/kit/text/app-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { themePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { type ThemePalette, themes } from '@/ui/theme/themes';
import type { GalleryEntry } from '../entries';

type Colour = keyof ThemePalette;

// What each surface carries.
const surfaces: [Colour, Colour[]][] = [
  ['background', ['ink', 'text', 'muted', 'blue']],
  ['surface', ['ink', 'text', 'muted', 'blue', 'purple', 'green', 'red']],
  ['blueLight', ['ink', 'text', 'blue']],
  ['blue', ['onAccent']],
  ['header', ['headerText', 'headerMuted', 'headerAccent']],
  ['nav', ['headerText', 'headerMuted', 'headerAccent']],
  ['search', ['ink', 'muted']],
  ['incoming', ['ink', 'text', 'muted']],
  ['outgoing', ['ink', 'text', 'muted']],
  ['composer', ['composerInk', 'composerMuted']],
  ['successSurface', ['successInk']],
  ['errorSurface', ['errorInk']],
  ['softErrorSurface', ['errorInk', 'red']],
];

export const entry: GalleryEntry = {
  title: 'Colours',
  // The preference must be the id of a listed theme, as its name is read without a fallback. The
  // first text of a strip also names the surface, so the first strip reads `background: ink`,
  // `text`, `muted`, `blue`. Texts are keys within their strip and may not repeat there.
  draw: () => (
    <View style={{ gap: uiSize(8) }}>
      <AppText style={{ color: colors.ink, fontSize: uiSize(20), fontWeight: '600' }}>
        {t(themes.find(({ id }) => id === themePreference())!.name)}
      </AppText>
      {surfaces.map(([surface, texts]) => (
        <View
          key={surface}
          style={{
            flexDirection: 'row',
            flexWrap: 'wrap',
            gap: uiSize(12),
            padding: uiSize(12),
            borderRadius: uiSize(14),
            borderWidth: 1,
            borderColor: colors.line,
            backgroundColor: colors[surface],
          }}
        >
          {texts.map(text => (
            <AppText key={text} style={{ color: colors[text], fontSize: uiSize(15) }}>
              {text === texts[0] ? `${surface}: ${text}` : text}
            </AppText>
          ))}
        </View>
      ))}
    </View>
  ),
};
