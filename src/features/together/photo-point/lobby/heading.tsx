/*
 * Draws the title and optional subtitle of the lobby in one of four forms, picked by
 * `lobby.heading` of the current look. The value is either a word, `strip` or `map`, or an object
 * that names a picture under `folder` or `label`. The words are tested first, and each form
 * returns at once, so the last return is left with the `label` form.
 */
import { StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from '../look/appearance';
import { StretchedArt } from '../look/art';
import { PhotoPointTitle } from '../look/title';

type PhotoPointLobbyHeadingProps = { title: string; subtitle?: string | undefined };

/** The heading of the page on which people begin. Each look writes it on an object of its own. */
export function PhotoPointLobbyHeading({ title, subtitle }: PhotoPointLobbyHeadingProps) {
  const { lobby, ink, line, titleFont } = usePhotoPointLook();
  const { heading } = lobby;
  // This form leaves everything to the shared title, so it needs none of the styles prepared
  // below.
  if (heading === 'strip') return <PhotoPointTitle isLarge title={title} subtitle={subtitle} />;
  const type = [styles.title, { color: ink, fontFamily: titleFont }];
  const below = subtitle && <SectionText style={[styles.subtitle, { color: ink }]}>{subtitle}</SectionText>;
  if (heading === 'map') {
    return (
      <View style={[styles.map, { borderColor: line }]}>
        <PinnedMap />
        <View style={styles.words}>
          <SectionText accessibilityRole="header" style={type}>
            {title}
          </SectionText>
          {below}
        </View>
      </View>
    );
  }
  // The two words must be ruled out before this line: `in` throws on a string.
  if ('folder' in heading) {
    // The picture stretches to the size of this box, so the box is kept tall enough for it: 143
    // with a subtitle, 90 without. Longer text still makes it grow.
    return (
      <View style={[styles.folder, { minHeight: uiSize(subtitle ? 143 : 90) }]}>
        <StretchedArt name={heading.folder} />
        <SectionText accessibilityRole="header" style={type}>
          {title}
        </SectionText>
        {below}
      </View>
    );
  }
  // Only the title lies on the label picture; the subtitle goes under it. The title keeps to one
  // line and may shrink to 0.78 of its size, from 27 to about 21, before it is cut.
  return (
    <View style={[styles.labelled, { borderColor: line }]}>
      <View style={styles.label}>
        <StretchedArt name={heading.label} />
        <SectionText
          accessibilityRole="header"
          numberOfLines={1}
          adjustsFontSizeToFit
          minimumFontScale={0.78}
          style={type}
        >
          {title}
        </SectionText>
      </View>
      {subtitle && <SectionText style={[styles.subtitle, styles.centred, { color: ink }]}>{subtitle}</SectionText>}
    </View>
  );
}

/**
 * The view box is 49 units wide, as is the side before scaling, so the drawing grows with
 * `uiSize`. Its colours are fixed and do not follow the look.
 */
function PinnedMap() {
  const side = uiSize(49);
  return (
    <Svg aria-hidden width={side} height={side} viewBox="0 0 49 49">
      <Path
        d="M5 27l12-4 15 5 12-4v17l-12 4-15-5-12 4zM17 23v17M32 28v17M24.5 31s9-8.5 9-15.5a9 9 0 0 0-18 0c0 7 9 15.5 9 15.5zM27.5 15.5a3 3 0 1 1-6 0 3 3 0 0 1 6 0z"
        fill="#f6dfc0"
        stroke="#8a4a16"
        strokeWidth={2.4}
        strokeLinejoin="round"
      />
    </Svg>
  );
}

const styles = StyleSheet.create({
  title: { fontSize: uiSize(27), fontWeight: '800' },
  subtitle: { fontSize: uiSize(16), lineHeight: uiSize(21) },
  map: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    paddingBottom: uiSize(12),
    borderBottomWidth: 1,
  },
  words: { flex: 1, gap: uiSize(3) },
  folder: { justifyContent: 'center', gap: uiSize(5), paddingTop: uiSize(26), paddingHorizontal: uiSize(22) },
  labelled: { alignItems: 'center', gap: uiSize(8), paddingBottom: uiSize(10), borderBottomWidth: 1 },
  label: { width: '96%', minHeight: uiSize(78), justifyContent: 'center', alignItems: 'center', padding: uiSize(14) },
  // Something may hang down beside it.
  centred: { textAlign: 'center', paddingHorizontal: uiSize(36) },
});
