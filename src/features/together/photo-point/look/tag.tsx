/*
 * Draws a small rounded label, an icon and some words, with colours and text from the strip of a
 * look.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { StripLook } from '../looks/photo-point-look';
import { PhotoPointIcon } from './icon';

/**
 * The tag is optional in a strip, so callers test for it before they render this.
 */
type PhotoPointTagProps = NonNullable<StripLook['tag']>;

/** Hangs on the strip that says what the page is about. */
export function PhotoPointTag({ says, icon, ground, line, ink }: PhotoPointTagProps) {
  // `says` is translated here at each render, so a look holds the untranslated words.
  return (
    <View style={[styles.tag, { borderColor: line, backgroundColor: ground }]}>
      <PhotoPointIcon name={icon.name} size={16} color={icon.colour} />
      <SectionText matchIos style={[styles.text, { color: ink }]}>
        {t(says)}
      </SectionText>
    </View>
  );
}

/**
 * `flex-start` keeps the tag as narrow as its content in a column; in the row of the title it
 * holds it at the top.
 */
const styles = StyleSheet.create({
  tag: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: uiSize(5),
    minHeight: uiSize(30),
    paddingHorizontal: uiSize(9),
    borderWidth: 1,
    borderRadius: uiSize(9),
    boxShadow: '0 2px 4px #603d2330',
  },
  text: { fontSize: uiSize(13), fontWeight: '700' },
});
