import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { useInsets } from '@/platform/window-frame';
import { brandName } from '@/ui/kit/brand/brand-name';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { photoPointSerif, usePhotoPointStyle } from './appearance';
import { PhotoPointButton } from './button';
import { PhotoPointIcon } from './icon';
import { PhotoPointTexture, StretchedArt } from './texture';

/** The band at the top of every page. */
export function PhotoPointHeaderFrame({ children }: { children: ReactNode }) {
  const { id, header } = usePhotoPointStyle();
  const { top, left, right } = useInsets();
  // Below a deep notch nothing is covered any more.
  const paddingTop = top - Math.min(12, Math.max(0, top - 46));
  return (
    <View testID="photo-point-screen-header" style={{ paddingTop, backgroundColor: header }}>
      <PhotoPointTexture kind="header" />
      <View style={[styles.headerRow, { marginLeft: left, marginRight: right }]}>
        {id !== 'workshop' && <StretchedArt name={`${id}-navigation`} />}
        {children}
      </View>
    </View>
  );
}

/** What all pages have in their header that don't have their own title there. */
export function PhotoPointBrand() {
  const brand = brandName(useLanguage());
  const { id, blue, headerInk } = usePhotoPointStyle();
  const ink = { color: headerInk };
  const isLarge = id === 'lightbox' || id === 'tracing';
  return (
    <View style={styles.brand}>
      {id === 'tracing' && <PhotoPointIcon name="layers" size={22} color={blue} />}
      <SectionText style={[styles.product, ink, isLarge && styles.large]}>{brand}</SectionText>
      {id === 'field' && (
        <>
          <View style={styles.divider} />
          <PhotoPointIcon name="people" size={22} color={headerInk} />
        </>
      )}
      <SectionText style={[styles.together, ink, { fontFamily: photoPointSerif(id) }]}>{t('Вместе')}</SectionText>
    </View>
  );
}

type PhotoPointTitleProps = {
  title: string;
  subtitle?: string | undefined;
  /** Of the point that the page is about. */
  number?: number | undefined;
  onBack?: (() => void) | undefined;
  isLarge?: boolean;
  isComparison?: boolean;
};

/** Says below the header what the page is about. */
export function PhotoPointTitle(props: PhotoPointTitleProps) {
  const { title, subtitle, number, onBack, isLarge = false, isComparison = false } = props;
  const { id, ink, blue, paper, header, pin, pinInk } = usePhotoPointStyle();
  const isLightbox = id === 'lightbox';
  const icon = isComparison ? 'compare' : isLightbox || id === 'tracing' ? 'target' : 'pin';
  const minHeight = isLightbox ? (isLarge ? 116 : 78) : isLarge ? 90 : id === 'tracing' ? 49 : 54;
  const backgroundColor = isLightbox ? header : id === 'tracing' ? '#f6f0f8ed' : paper;
  return (
    <View
      style={[
        styles.title,
        isLarge && styles.roomy,
        { minHeight: uiSize(minHeight), paddingVertical: uiSize(isLightbox ? 13 : 9), backgroundColor },
      ]}
    >
      {isLightbox ? <StretchedArt name="lightbox-outcome-header" /> : <PhotoPointTexture kind="paper" opacity={0.36} />}
      {onBack ? (
        <PhotoPointButton label={t('Назад')} onPress={onBack}>
          <Icon name="back" size={20} color={ink} />
        </PhotoPointButton>
      ) : id === 'workshop' && number !== undefined ? (
        <View style={[styles.badge, { backgroundColor: pin }]}>
          <SectionText matchIos style={[styles.number, { color: pinInk }]}>
            {number}
          </SectionText>
        </View>
      ) : id === 'tracing' && !isLarge ? null : (
        <PhotoPointIcon name={icon} size={isLarge ? 39 : 26} color={isLarge || isLightbox ? blue : ink} />
      )}
      <View style={[styles.words, onBack && styles.besideMenu, isLightbox && styles.clear]}>
        <SectionText
          matchIos
          accessibilityRole="header"
          style={[
            styles.heading,
            { color: ink, fontFamily: photoPointSerif(id) },
            isLightbox && styles.large,
            isLarge && styles.largest,
          ]}
        >
          {title}
        </SectionText>
        {subtitle && (
          <SectionText matchIos style={[styles.subtitle, { color: ink }]}>
            {subtitle}
          </SectionText>
        )}
      </View>
      {id === 'workshop' && !isLarge && !isComparison && <PhotoPointWorkshopTag />}
    </View>
  );
}

export function PhotoPointWorkshopTag() {
  return (
    <View style={styles.tag}>
      <PhotoPointIcon name="tools" size={16} color="#5d360c" />
      <SectionText matchIos style={styles.tagText}>
        {t('Мастерская')}
      </SectionText>
    </View>
  );
}

const styles = StyleSheet.create({
  headerRow: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: uiSize(9),
    width: '100%',
    maxWidth: 600,
    minHeight: uiSize(44),
    paddingHorizontal: uiSize(9),
  },
  brand: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  product: { fontSize: uiSize(19), fontWeight: '800' },
  large: { fontSize: uiSize(22) },
  largest: { fontSize: uiSize(26), lineHeight: uiSize(31) },
  divider: { width: 1, height: uiSize(23), backgroundColor: '#dbd2b9' },
  together: { fontSize: uiSize(17), fontWeight: '600' },
  title: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    paddingHorizontal: uiSize(12),
    overflow: 'hidden',
  },
  roomy: { paddingHorizontal: uiSize(17) },
  badge: {
    width: uiSize(42),
    height: uiSize(42),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 3,
    borderColor: '#fff8ec',
    borderRadius: uiSize(21),
  },
  number: { fontSize: uiSize(23), fontWeight: '800' },
  words: { flex: 1, gap: uiSize(2) },
  besideMenu: { paddingRight: uiSize(40) },
  clear: { paddingRight: uiSize(62) },
  heading: { fontSize: uiSize(21), lineHeight: uiSize(26), fontWeight: '800' },
  subtitle: { fontSize: uiSize(14), lineHeight: uiSize(18) },
  tag: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: uiSize(5),
    minHeight: uiSize(30),
    paddingHorizontal: uiSize(9),
    borderWidth: 1,
    borderColor: '#edca9e',
    borderRadius: uiSize(9),
    backgroundColor: '#f1d4ae',
    boxShadow: '0 2px 4px #603d2330',
  },
  tagText: { fontSize: uiSize(13), fontWeight: '700', color: '#392109' },
});
