/*
 * Draws the head of the support letters: a bar with the way back, the app's name and an optional
 * search, and a picture with the title on it. Whether the look gives the bar a colour decides the
 * layout. With one, the bar stands above the picture and the title on a plate within it; without,
 * both lie on the picture. Sizes are counted in units of the page width.
 */
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { brandName } from '@/ui/kit/brand/brand-name';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../appearance';
import { PAGE_MARGIN, usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';

/**
 * Both the key for `t` and the text that its result is compared with below.
 */
const TITLE = 'Открой, когда понадобится';

/** For those who have the system enlarge its texts. */
const MORE_HEIGHT = 34;

/** The head of the letters that help later: their place, the way back and the search. */
export function SupportMast({ back, search }: { back: () => void; search?: (() => void) | undefined }) {
  const { id, mast } = useEnvelopeAppearance('support');
  const { fontScale } = useWindowDimensions();
  // The looks give their measures for a page 338 wide. At 390 a unit is about 1.15, so a height of
  // 196 becomes 226.
  const unit = usePageWidth() / 338;
  const { ink, brand } = mast;
  const font = mast.font && { fontFamily: mast.font };
  const hasPlate = mast.bar !== undefined;

  // The bar is at least 44 high, which takes effect on pages narrower than about 270, where 55
  // units are less.
  const bar = (
    <View
      style={[
        styles.bar,
        { minHeight: Math.max(44, 55 * unit), paddingHorizontal: 10 * unit, backgroundColor: mast.bar },
      ]}
    >
      <Pressable accessibilityRole="button" accessibilityLabel={t('Назад')} onPress={back} style={styles.back}>
        <Icon name="back" size={18 * unit} color={ink} />
        <SectionText
          matchIos
          style={[{ color: ink, fontSize: brand.size * unit, lineHeight: 38 * unit, fontWeight: brand.weight }, font]}
        >
          {[brandName(language()), brand.sign].filter(Boolean).join(' ')}
        </SectionText>
      </Pressable>
      {search && (
        <Pressable accessibilityRole="button" accessibilityLabel={t('Поиск')} onPress={search} style={styles.search}>
          <Icon name="search" size={23 * unit} color={ink} />
        </Pressable>
      )}
    </View>
  );

  const title = t(TITLE);
  // On a plate the untranslated title gets a line for each of its three words, which is why three
  // lines are allowed. A translation may have other words, so it wraps by itself. The label keeps
  // the title without line breaks for screen readers.
  const heading = (
    <SectionText
      matchIos
      accessibilityRole="header"
      accessibilityLabel={title}
      adjustsFontSizeToFit
      minimumFontScale={0.72}
      numberOfLines={hasPlate ? 3 : 2}
      style={[{ color: ink }, font, mast.title(unit)]}
    >
      {hasPlate && title === TITLE ? title.replaceAll(' ', '\n') : title}
    </SectionText>
  );

  // The picture grows only for enlarged texts: a font scale of 1.5 adds 17, while one below 1
  // takes nothing away.
  return (
    <View style={styles.mast}>
      {hasPlate && bar}
      <View
        testID={`support-header-art-${id}`}
        style={{ height: mast.height * unit + MORE_HEIGHT * Math.max(0, fontScale - 1) }}
      >
        <Plate source={mast.art} />
        {!hasPlate && bar}
        <View style={hasPlate ? styles.plate : { paddingHorizontal: 23 * unit }}>{heading}</View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  mast: { marginHorizontal: -PAGE_MARGIN },
  bar: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  back: { flexDirection: 'row', alignItems: 'center', minHeight: 44 },
  search: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  // The light part of the picture.
  plate: { position: 'absolute', top: '27%', bottom: '19%', left: '24%', right: '22%', justifyContent: 'center' },
});
