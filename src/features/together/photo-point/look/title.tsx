/*
 * Draws the header band and the title strip below it, and sees to it that just one of them says
 * the title. If the look has a strip, `PhotoPointHeaderTitle` shows the brand and
 * `PhotoPointTitle` shows the title. Without a strip, `PhotoPointTitle` draws nothing and the
 * title moves into the header, unless the page says it itself. Both read the same look, so callers
 * can render the two together without testing for the strip.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { brandName } from '@/ui/kit/brand/brand-name';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { usePhotoPointLook } from './appearance';
import { StretchedArt } from './art';
import { PhotoPointButton } from './button';
import { PhotoPointIcon } from './icon';
import { PhotoPointTag } from './tag';
import { PhotoPointTexture } from './texture';

/** The band at the top of every page. */
export function PhotoPointHeaderFrame({ children }: { children: ReactNode }) {
  const { header } = usePhotoPointLook();
  const { top, left, right } = useInsets();
  // Below a deep notch nothing is covered any more.
  const paddingTop = top - Math.min(12, Math.max(0, top - 46));
  // A top inset up to 46 is kept whole; 50 gives 46, and 59 gives 47, as no more than 12 is taken
  // off. The side insets go on the row alone, so the ground and the texture still run to the edges
  // of the screen.
  return (
    <View testID="photo-point-screen-header" style={{ paddingTop, backgroundColor: header.ground }}>
      <PhotoPointTexture kind="header" />
      <View style={[styles.headerRow, { marginLeft: left, marginRight: right }]}>
        {header.art && <StretchedArt name={header.art} />}
        {children}
      </View>
    </View>
  );
}

/** The title in the header, where the look has no other place for it. `isOnPage`: the page says it itself. */
export function PhotoPointHeaderTitle({ title, isOnPage = false }: { title: string; isOnPage?: boolean }) {
  const { header, strip, titleFont } = usePhotoPointLook();
  // The brand fills the place in either case, so the header isn't left empty and the buttons after
  // it stay at the right.
  if (strip || isOnPage) return <Brand />;
  // A long title has one line: it shrinks to 0.7 of its size at most, and what still doesn't fit
  // is cut off.
  return (
    <SectionText
      accessibilityRole="header"
      numberOfLines={1}
      adjustsFontSizeToFit
      minimumFontScale={0.7}
      style={[styles.inHeader, { color: header.ink, fontFamily: titleFont }]}
    >
      {title}
    </SectionText>
  );
}

function Brand() {
  // Asked for at each render, since the name depends on the language.
  const brand = brandName(language());
  const { header, titleFont } = usePhotoPointLook();
  const ink = { color: header.ink };
  // The look may put elements of its own before and after the product name. The title font is for
  // the second text alone; the product name keeps the usual one.
  return (
    <View style={styles.brand}>
      {header.before}
      <SectionText style={[styles.product, ink, { fontSize: uiSize(header.size) }]}>{brand}</SectionText>
      {header.after}
      <SectionText style={[styles.together, ink, { fontFamily: titleFont }]}>{t('Вместе')}</SectionText>
    </View>
  );
}

type PhotoPointTitleProps = {
  title: string;
  subtitle?: string | undefined;
  /** Of the point that the page is about. */
  number?: number | undefined;
  /**
   * When given, a back button takes the place of the number or icon, and the words leave room for
   * the menu.
   */
  onBack?: (() => void) | undefined;
  isLarge?: boolean;
  /**
   * Swaps the icon of the look for the scales and leaves out the tag.
   */
  isComparison?: boolean;
};

/** Says below the header what the page is about, unless that says it. */
export function PhotoPointTitle(props: PhotoPointTitleProps) {
  const { title, subtitle, number, onBack, isLarge = false, isComparison = false } = props;
  const { strip, titleFont, ink, accent } = usePhotoPointLook();
  // Has to come after the hook and before `strip` is taken apart.
  if (!strip) return null;
  const { ground, art, height, largeHeight, space, size, icon, hasNumber, tag } = strip;
  // A least height, so a title of several lines can still make the strip grow.
  const minHeight = uiSize(isLarge ? largeHeight : height);
  // One thing leads the row: the back button, else the number if the look wants numbers, else the
  // icon. The number is compared with undefined, so a 0 would show as well. `art` comes first to
  // lie behind the rest.
  return (
    <View
      style={[
        styles.title,
        isLarge && styles.roomy,
        { minHeight, paddingVertical: uiSize(space.vertical), backgroundColor: ground },
      ]}
    >
      {art}
      {onBack ? (
        <PhotoPointButton label={t('Назад')} onPress={onBack}>
          <Icon name="back" size={20} color={ink} />
        </PhotoPointButton>
      ) : hasNumber && number !== undefined ? (
        <Badge number={number} />
      ) : (
        icon && (
          <PhotoPointIcon
            name={isComparison ? 'compare' : icon.name}
            size={isLarge ? 39 : 26}
            color={isLarge ? accent : icon.colour}
          />
        )
      )}
      <View style={[styles.words, { paddingRight: uiSize(onBack ? BESIDE_MENU : space.right) }]}>
        <SectionText
          matchIos
          accessibilityRole="header"
          style={[
            styles.heading,
            { color: ink, fontSize: uiSize(size), fontFamily: titleFont },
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
      {tag && !isLarge && !isComparison && <PhotoPointTag {...tag} />}
    </View>
  );
}

/**
 * Takes `pin.colour` as its ground and `pin.ink` for the number, so a look whose strip has
 * `hasNumber` needs two that stand apart.
 */
function Badge({ number }: { number: number }) {
  const { pin } = usePhotoPointLook();
  return (
    <View style={[styles.badge, { backgroundColor: pin.colour }]}>
      <SectionText matchIos style={[styles.number, { color: pin.ink }]}>
        {number}
      </SectionText>
    </View>
  );
}

/**
 * Replaces the right space of the look when there is a back button. The page lays its menu over
 * that corner of the strip, outside of this row, and long words would otherwise run beneath it.
 */
const BESIDE_MENU = 40;

/**
 * `headerRow` stops at 600 like the column of the page, so both keep the same edges in a wide
 * window. `largest` comes last in the heading's styles, so its 26 wins over the size from the
 * strip.
 */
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
  inHeader: { flex: 1, fontSize: uiSize(21) },
  brand: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  product: { fontWeight: '800' },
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
  heading: { lineHeight: uiSize(26), fontWeight: '800' },
  largest: { fontSize: uiSize(26), lineHeight: uiSize(31) },
  subtitle: { fontSize: uiSize(14), lineHeight: uiSize(18) },
});
