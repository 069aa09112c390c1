import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { brandName } from '@/ui/kit/brand/brand-name';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../envelope-styles';
import { PAGE_MARGIN, usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';
import { bookFace, type SupportStyle, supportReference, supportStyle } from './pictures';

const TITLE = 'Открой, когда понадобится';

/** Heights, in units of a page 338 wide. */
const heights: Readonly<Record<SupportStyle, number>> = { s1: 223, s2: 196, s3: 113, s4: 238 };
/** For those who have the system enlarge its texts. */
const MORE_HEIGHT = 34;

/** The head of the letters that help later: their place, the way back and the search. */
export function SupportMast({ back, search }: { back: () => void; search?: (() => void) | undefined }) {
  const brand = brandName(language());
  const appearance = useEnvelopeAppearance('support');
  const { fontScale } = useWindowDimensions();
  const width = usePageWidth();
  const id = supportStyle(appearance.id);
  const unit = width / 338;
  const ink = { s1: appearance.palette.ink, s2: '#fff5dc', s3: appearance.palette.ink, s4: '#f8e6d6' }[id];
  const isShelf = id === 's2';

  const bar = (
    <View
      style={[
        styles.bar,
        { minHeight: Math.max(44, 55 * unit), paddingHorizontal: 10 * unit },
        isShelf && styles.shelf,
      ]}
    >
      <Pressable accessibilityRole="button" accessibilityLabel={t('Назад')} onPress={back} style={styles.back}>
        <Icon name="back" size={18 * unit} color={ink} />
        <SectionText
          matchIos
          style={[
            {
              color: ink,
              fontSize: (isShelf ? 26 : 32) * unit,
              lineHeight: 38 * unit,
              fontWeight: isShelf ? '500' : '700',
            },
            (id === 's1' || isShelf) && styles.book,
          ]}
        >
          {id === 's1' ? `${brand} ≋` : brand}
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
  const headings = {
    s1: { fontSize: 35 * unit, lineHeight: 36 * unit, fontWeight: '700', maxWidth: 0.87 * width, marginTop: 10 * unit },
    s2: { fontSize: 24 * unit, lineHeight: 29 * unit, textAlign: 'center' },
    s3: { fontSize: 13 * unit, lineHeight: 18 * unit },
    s4: { fontSize: 17 * unit, lineHeight: 23 * unit },
  } as const;
  const heading = (
    <SectionText
      matchIos
      accessibilityRole="header"
      accessibilityLabel={title}
      adjustsFontSizeToFit
      minimumFontScale={0.72}
      numberOfLines={isShelf ? 3 : 2}
      style={[{ color: isShelf ? '#402817' : ink }, (id === 's1' || isShelf) && styles.book, headings[id]]}
    >
      {isShelf && title === TITLE ? title.replaceAll(' ', '\n') : title}
    </SectionText>
  );

  return (
    <View style={styles.mast}>
      {isShelf && bar}
      <View
        testID={`support-header-art-${id}`}
        style={{ height: heights[id] * unit + MORE_HEIGHT * Math.max(0, fontScale - 1) }}
      >
        <Plate source={supportReference(id).mast} />
        {!isShelf && bar}
        <View style={isShelf ? styles.plate : { paddingHorizontal: 23 * unit }}>{heading}</View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  mast: { marginHorizontal: -PAGE_MARGIN },
  bar: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  shelf: { backgroundColor: '#1c3320' },
  back: { flexDirection: 'row', alignItems: 'center', minHeight: 44 },
  search: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  book: { fontFamily: bookFace },
  // The light part of the picture.
  plate: { position: 'absolute', top: '27%', bottom: '19%', left: '24%', right: '22%', justifyContent: 'center' },
});
