/*
 * Draws a place in a message: a still map, the facts below it and, while `isOpen` is set, a
 * PlaceWindow with the large map. The facts and the kind of place are built once per drawing and
 * put into both, so the message and the window can't disagree. The footer stays with the message,
 * and the button that copies the coordinates appears only in the window.
 */
import { type ReactNode, useState } from 'react';
import { Keyboard, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Place } from '@/model/messages/place-text';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { linkedText } from '@/screens/message/text/link-text';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { LocationMarkerGlyph } from '../map/glyphs';
import { LocationMap } from '../map/location-map';
import { locationFontSize } from '../text-size';
import { CopyCoordinates, PlaceWindow } from './place-window';

type PlaceCardProps = {
  point: Place;
  /** What kind of place it is. */
  label: string;
  caption: string;
  /** The time and what became of the message. */
  footer: ReactNode;
  /** The same place on a map that fills the screen. */
  map: ReactNode;
  /** What is known besides, and stands with the caption in both. */
  children?: ReactNode;
};

/** A place among the messages: a press on its map opens the large one. */
export function PlaceCard({ point, label, caption, footer, map, children }: PlaceCardProps) {
  const [isOpen, setOpen] = useState(false);
  // The keyboard goes first, so that it doesn't cover the map that opens.
  const press = useInnerPress(() => {
    Keyboard.dismiss();
    setOpen(true);
  });
  // One element used in two places is mounted twice: components among the children keep separate
  // state in the message and in the window.
  const details = (
    <>
      {children}
      {caption !== '' && <SectionText style={looks.caption}>{linkedText(caption)}</SectionText>}
    </>
  );
  const kind = (
    <>
      <LocationMarkerGlyph />
      <SectionText numberOfLines={1} adjustsFontSizeToFit minimumFontScale={0.7} style={looks.label}>
        {label}
      </SectionText>
    </>
  );
  // The caller creates `map` with each drawing, but it is mounted only while the window is open,
  // so closed messages don't carry a large map each.
  return (
    <View>
      <Pressable accessibilityRole="button" accessibilityLabel={t('Открыть карту')} {...press}>
        <LocationMap point={point} interactive={false} />
      </Pressable>
      <View style={styles.details}>
        {details}
        <View style={styles.row}>
          {kind}
          {footer}
        </View>
      </View>
      {isOpen && (
        <PlaceWindow map={map} onClose={() => setOpen(false)}>
          <View style={styles.row}>
            <CopyCoordinates {...point} />
            <View style={styles.kind}>{kind}</View>
          </View>
          {details}
        </PlaceWindow>
      )}
    </View>
  );
}

export function Accuracy({ metres }: { metres: number }) {
  // 12.4 metres are rounded and give "12 м". The replacement below keeps the digit and turns the
  // space after it into a no-break one; without the `g` flag it changes the first such space only.
  const text = t('Точность: около {0} м', [Math.round(metres)]);
  // No line begins with the unit alone.
  return <SectionText style={looks.fact}>{text.replace(/(\d) /, '$1\u00a0')}</SectionText>;
}

const looks = themedStyles(() => ({
  caption: { fontSize: locationFontSize(16), color: colors.ink },
  label: { flex: 1, fontSize: locationFontSize(16), color: colors.ink },
  fact: { fontSize: locationFontSize(12), color: colors.muted },
}));

const styles = StyleSheet.create({
  details: { gap: uiSize(6), padding: uiSize(10) },
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(6) },
  kind: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(6) },
});
