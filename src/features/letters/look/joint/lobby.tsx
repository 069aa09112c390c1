/*
 * Draws a bar of two tabs and a preview of a letter's cover, both in one of the joint styles.
 * Neither keeps state: the parent says which tab is active and learns of a press through
 * `onChange`. Colours and pictures come from `jointDesigns` and `envelopePapers`, while
 * differences in layout are decided here by comparing the style's id.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeContentPaper } from '../content-paper';
import { envelopePapers } from '../envelope-styles';
import { type JointStyle, jointDesigns } from '../joint-designs';
import { Plate } from '../plate';
import { coverSize } from '../title-size';

/**
 * The order of the keys is the order on the screen, and the keys also make the `LobbyTab` type and
 * the test ids. The values are translated only while drawing, so they follow the language of that
 * draw.
 */
const tabs = { waiting: 'Ждут открытия', album: 'Альбом' };

type LobbyTab = keyof typeof tabs;

type JointLobbyTabsProps = { styleId: JointStyle; active: LobbyTab; onChange: (tab: LobbyTab) => void };

/** Leads from the letters that wait to those that were opened, and back. */
export function JointLobbyTabs({ styleId, active, onChange }: JointLobbyTabsProps) {
  // The first two tests below stand for layouts that differ in several places: one has a ground
  // behind the whole bar and a larger, left-aligned first tab, the other gives the active tab a
  // sheet of paper in place of an underline.
  const { paper, ink, light, edge, accent, display } = jointDesigns[styleId];
  const isLamps = styleId === 'j1';
  const isLab = styleId === 'j3';
  return (
    <View style={[styles.tabs, isLamps && { backgroundColor: paper }]}>
      {(Object.keys(tabs) as LobbyTab[]).map(tab => {
        const isActive = tab === active;
        // The waiting tab takes the larger share of the row: 2.4 of 3.4 parts, about 71%, in `j1`,
        // and 1.5 of 2.5, or 60%, in the others.
        const isWide = tab === 'waiting';
        // In `j3` only the inactive tab has light text, because the active one lies on a sheet of
        // paper and needs the ink.
        const isLight = styleId === 'j4' || (isLab && !isActive);
        return (
          <Pressable
            key={tab}
            testID={`together-tab-${tab}`}
            accessibilityRole="tab"
            aria-selected={isActive}
            onPress={() => onChange(tab)}
            style={[
              styles.tab,
              { flex: isWide ? (isLamps ? 2.4 : 1.5) : 1, alignItems: isLamps && isWide ? 'flex-start' : 'center' },
              isActive && (isLab ? [styles.sheet, { backgroundColor: paper }] : styles.underlined),
              isActive && { borderColor: styleId === 'j4' ? accent : edge },
            ]}
          >
            <SectionText
              matchIos
              adjustsFontSizeToFit
              minimumFontScale={0.8}
              numberOfLines={isLamps ? 1 : 2}
              style={[
                { color: isLight ? light : ink, fontSize: isLamps && isWide ? 23 : 17 },
                { fontWeight: isActive ? '700' : '400', textAlign: 'center' },
                display && { fontFamily: display },
              ]}
            >
              {t(tabs[tab])}
            </SectionText>
          </Pressable>
        );
      })}
    </View>
  );
}

/** Where the picture has room for the title. */
const labelPlaces = {
  j1: { justifyContent: 'flex-end' },
  // Above the people on the shores.
  j2: { justifyContent: 'flex-start' },
  j3: { justifyContent: 'center' },
  // Above the part that is torn off.
  j4: { justifyContent: 'center', paddingBottom: 44 },
} as const;

/** A letter as the other one will find it. */
export function JointPreviewCover({ styleId, title, width }: { styleId: JointStyle; title: string; width: number }) {
  const { cover, display } = jointDesigns[styleId];
  // At a width of 300 the cover is at least 144 high for `j4` and 282 for the rest. The title is
  // sized for 0.7 * 300 - 24 = 186, which is the label's share of the width less its padding on
  // both sides.
  return (
    <View style={[styles.cover, { minHeight: width * (styleId === 'j4' ? 0.48 : 0.94) }, labelPlaces[styleId]]}>
      <Plate source={cover} mode={styleId === 'j2' ? 'cover' : 'stretch'} />
      <EnvelopeContentPaper
        themeId={styleId}
        testID="together-preview-cover-label"
        style={[styles.label, { borderColor: envelopePapers[styleId].edge }]}
      >
        <SectionText
          matchIos
          style={[
            {
              color: envelopePapers[styleId].ink,
              // A ticket is half as high as the other covers.
              fontSize: coverSize(title, 0.7 * width - 24, styleId === 'j4' ? 22 : 29),
              textAlign: 'center',
            },
            display && { fontFamily: display },
            styleId === 'j3' && { fontStyle: 'italic' },
          ]}
        >
          {title}
        </SectionText>
      </EnvelopeContentPaper>
    </View>
  );
}

/**
 * The `label` width of 70% and its padding of 12 are repeated as numbers where the title is sized,
 * so they must change together. The place of `j4` replaces only the lower padding of `cover`; the
 * upper one stays 20.
 */
const styles = StyleSheet.create({
  tabs: { flexDirection: 'row', gap: 8, paddingHorizontal: 6, paddingTop: 6, paddingBottom: 8 },
  tab: { minHeight: 44, justifyContent: 'center' },
  sheet: { borderTopLeftRadius: 8, borderTopRightRadius: 8 },
  underlined: { borderBottomWidth: 2 },
  cover: { alignItems: 'center', paddingVertical: 20 },
  label: { width: '70%', paddingHorizontal: 12, paddingVertical: 5, borderRadius: 2, borderWidth: 1 },
});
