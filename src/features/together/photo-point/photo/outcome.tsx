/*
 * Shows the end of a discussion: a title, a box with the picture of the chosen place and the
 * result, and an action that forwards the photo. The look decides on the art, the texts and what
 * stands beside the picture. The caller draws the picture itself, in the size worked out here, and
 * supplies what forwarding does.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useWindowSize } from '@/platform/window-frame';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SAVED } from '../../shared/use-held-up';
import { PhotoPointNote } from '../draft/notices';
import { usePhotoPointLook } from '../look/appearance';
import { StretchedArt } from '../look/art';
import { PhotoPointAction, Tick } from '../look/controls';

/**
 * Not every look shows all of it: the description appears only where the look puts it beside the
 * picture.
 */
type PhotoPointOutcomeProps = {
  /** Of the point that was chosen. */
  number: number | undefined;
  /** What was asked there. */
  description: string;
  /** Draws the place in this size. */
  thumbnail: (size: { width: number; height: number }) => ReactNode;
  /**
   * Concerns the forwarding action alone; the rest of the page stays as it is.
   */
  disabled: boolean;
  /** The others don't know of it yet. */
  isHeldUp: boolean;
  onForward: () => void;
};

/** What the author of a question sees of it in the end: the place that they chose. */
export function PhotoPointOutcome(props: PhotoPointOutcomeProps) {
  const { number, description, thumbnail, disabled, isHeldUp, onForward } = props;
  const { outcome: look, ink, muted, paper, line, corner, titleFont } = usePhotoPointLook();
  const { width, height, window } = look.picture;
  // The look gives its picture size for a window of a certain width, and the picture grows or
  // shrinks with the real one, up to 1.38 times. For a look made for 400, a window of 500 gives
  // 1.25, while 600 would give 1.5 and is held at 1.38.
  const scale = Math.min(1.38, useWindowSize().width / window);
  // Rounded, so the caller gets whole numbers: a side of 150 at 1.25 is 187.5 and becomes 188.
  const picture = thumbnail({ width: Math.round(width * scale), height: Math.round(height * scale) });
  // Without a chosen point there is no number to put into the look's sentence, so a general one
  // says that the discussion is over.
  const result = number === undefined ? t('Обсуждение завершено') : t(look.result, [number]);
  const type = [{ color: ink, fontFamily: titleFont }];
  // Here the result shares a row with the picture, so it gets smaller type and its tick stands
  // above the words instead of before them.
  const isNarrow = look.beside === 'result';
  // Made once and placed in one of two spots below: above the picture, or beside it when narrow.
  // The two conditions exclude each other, so it never appears twice.
  const said = (
    <View testID="photo-point-result" accessibilityLabel={result} style={isNarrow ? styles.narrow : styles.result}>
      <Tick />
      <SectionText style={[isNarrow ? styles.narrowWords : styles.words, type]}>{result}</SectionText>
    </View>
  );
  // The backdrop and the box's art come first among their siblings, so that what follows is drawn
  // over them.
  return (
    <View style={styles.page}>
      {look.backdrop && <StretchedArt name={look.backdrop} />}
      <SectionText accessibilityRole="header" style={[styles.title, type]}>
        {t(look.title)}
      </SectionText>
      <View style={[styles.box, { backgroundColor: paper, borderColor: line, borderRadius: uiSize(corner) }]}>
        {look.art && <StretchedArt name={look.art} />}
        {!isNarrow && said}
        <View style={look.beside ? styles.beside : styles.below}>
          {picture}
          {isNarrow && said}
          {look.beside === 'description' && (
            <SectionText style={[styles.description, { color: muted }]}>{description}</SectionText>
          )}
        </View>
        {isNarrow && (
          <SectionText style={[styles.end, { color: muted, borderColor: line }]}>
            {t('Обсуждение завершено')}
          </SectionText>
        )}
      </View>
      {isHeldUp && <PhotoPointNote text={SAVED} />}
      <PhotoPointAction
        label={t('Переслать только фото')}
        icon={look.forwardIcon}
        disabled={disabled}
        run={onForward}
      />
    </View>
  );
}

/**
 * Rows beside the picture may wrap: where less than the `minWidth` of the words is left, they go
 * below the picture instead of being squeezed.
 */
const styles = StyleSheet.create({
  page: {
    flexGrow: 1,
    gap: uiSize(18),
    paddingHorizontal: uiSize(16),
    paddingTop: uiSize(22),
    paddingBottom: uiSize(160),
  },
  title: { fontSize: uiSize(25), fontWeight: '800', textAlign: 'center' },
  box: { gap: uiSize(14), padding: uiSize(22), borderWidth: 1, overflow: 'hidden' },
  result: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  words: { flex: 1, fontSize: uiSize(19), fontWeight: '700' },
  // Long German words fit there, too.
  narrow: { flex: 1, minWidth: uiSize(112), gap: uiSize(8) },
  narrowWords: { fontSize: uiSize(16), fontWeight: '700' },
  beside: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: uiSize(12) },
  below: { alignItems: 'center' },
  description: { flex: 1, minWidth: uiSize(100), fontSize: uiSize(16) },
  end: { paddingTop: uiSize(12), borderTopWidth: 1, fontSize: uiSize(16) },
});
