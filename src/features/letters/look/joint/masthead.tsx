/*
 * Draws the head of a page in one of four layouts, chosen by the style's id. It holds no state and
 * asks for nothing but that id: colours come from `jointDesigns`, pictures from `jointArt`.
 * `Plate` fills the box around it, while `JointImage` takes up room of its own in the column. Each
 * layout marks exactly one text as the header for screen readers.
 */
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { type JointStyle, jointArt, jointDesigns } from '../joint-designs';
import { Plate } from '../plate';
import { JointImage } from './materials';

/** The head of the letters that two people open together. */
export function JointMasthead({ styleId }: { styleId: JointStyle }) {
  const { ink, light, chrome } = jointDesigns[styleId];
  const title = t('Откроем вместе');
  // Each case returns its own tree and there is no common ending, so a new style needs a case
  // here, or nothing would be returned for it.
  switch (styleId) {
    // The ground colour lies under the night picture and shows until that is drawn. On a width of
    // 360 the words get 360 - 48 - 68 - 13 = 231, after the padding, the mark and the gap.
    case 'j1':
      return (
        <View style={[styles.lamps, { backgroundColor: chrome }]}>
          <Plate source={jointArt.lamps.night} mode="cover" />
          <Image source={jointArt.lamps.mark} fadeDuration={0} style={styles.mark} />
          <View style={styles.words}>
            <SectionText matchIos accessibilityRole="header" style={[styles.lampsTitle, { color: light }]}>
              {title}
            </SectionText>
            <SectionText matchIos style={{ color: light, fontSize: 16 }}>
              {t('Два огонька')}
            </SectionText>
          </View>
        </View>
      );
    // The picture below the words is about 269 high on a width of 360, by its ratio of 1.34. It is
    // cropped to that box and not distorted.
    case 'j2':
      return (
        <View style={styles.shores}>
          <SectionText matchIos accessibilityRole="header" style={[styles.shoresTitle, { color: ink }]}>
            {title}
          </SectionText>
          <Image source={jointArt.shores.wave} fadeDuration={0} style={styles.wave} />
          <SectionText matchIos style={{ color: ink, fontSize: 22, fontWeight: '600' }}>
            {t('Два берега')}
          </SectionText>
          <JointImage source={jointArt.shores.cover} ratio={1.34} mode="cover" />
        </View>
      );
    // Here the shared title is only a small line on top, so the header role goes to the larger
    // name under the rule.
    case 'j3':
      return (
        <View style={styles.lab}>
          <SectionText matchIos style={[styles.overline, { color: light }]}>
            {title}
          </SectionText>
          <View style={styles.rule} />
          <SectionText matchIos accessibilityRole="header" style={[styles.labTitle, { color: light }]}>
            {t('Фотолаборатория')}
          </SectionText>
        </View>
      );
    // The curtains fill the inner box alone, which grows with its texts from a height of 140. The
    // cover follows beneath it, 200 high on a width of 340.
    case 'j4':
      return (
        <View>
          <View style={styles.stage}>
            <Plate source={jointArt.stage.curtains} />
            <SectionText matchIos accessibilityRole="header" style={[styles.stageTitle, { color: light }]}>
              {title}
            </SectionText>
            <SectionText matchIos style={{ color: light, fontSize: 19 }}>
              {t('Два билета')}
            </SectionText>
          </View>
          <JointImage source={jointArt.stage.cover} ratio={1.7} />
        </View>
      );
  }
}

/**
 * The last two digits of the `rule` colour are its opacity: 55 in hex is 85 of 255, a third.
 * `stageTitle` is held to a width of 235, so a long title breaks into lines in the middle of the
 * stage.
 */
const styles = StyleSheet.create({
  lamps: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 13,
    paddingHorizontal: 24,
    paddingTop: 7,
    paddingBottom: 21,
  },
  mark: { width: 68, height: 58 },
  words: { flex: 1 },
  lampsTitle: { fontSize: 24, lineHeight: 29, fontWeight: '700' },
  shores: { alignItems: 'center' },
  shoresTitle: { fontSize: 33, lineHeight: 39, fontWeight: '800', textAlign: 'center' },
  wave: { width: 60, height: 22 },
  lab: { alignItems: 'center' },
  overline: { fontSize: 11, letterSpacing: 1.9, textTransform: 'uppercase' },
  rule: { width: '48%', height: 1, backgroundColor: '#ba936655' },
  labTitle: { fontFamily: 'serif', fontSize: 31, lineHeight: 41, textAlign: 'center' },
  stage: { minHeight: 140, alignItems: 'center', justifyContent: 'center' },
  stageTitle: { maxWidth: 235, fontSize: 38, lineHeight: 40, fontWeight: '800', textAlign: 'center' },
});
