/*
 * Fits the contact's photo into the room that the words leave. Two measured sizes, of the whole
 * room and of the words, give the photo's size on the next draw. Stacked, the words' height is
 * subtracted; side by side, the photo may use the full height. If too little is left, the photo is
 * dropped, and words that still don't fit can be scrolled.
 */
import { type ReactNode, useState } from 'react';
import { type LayoutChangeEvent, ScrollView, StyleSheet, View } from 'react-native';
import { CallAvatar } from '@/ui/kit/people/call-avatar';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { ShownCall } from './shown-call';

type CallPersonProps = {
  contact: ShownCall['contact'];
  /** What there is to know: it comes before the photo, which takes the room that is left. */
  children: ReactNode;
};

/** Of the photo, in design units. */
const LARGEST = 168;
/**
 * Below this no photo is drawn.
 */
const SMALLEST = 56;
const HALO = 1.22;
/** What lies above and below the halo. */
const MARGINS = 40;

/** With whom one talks. */
export function CallPerson({ contact, children }: CallPersonProps) {
  // Both sizes are zero until the first layout, so the photo waits for a measured height of the
  // words instead of appearing too large and then shrinking.
  const [room, measureRoom] = useLaidOut();
  const [words, measureWords] = useLaidOut();
  // At a scale of 1, a room of 800 by 360 passes (800 > 576), while 700 by 450 stays stacked (700
  // < 720).
  const isBeside = room.width > uiSize(480) && room.width > 1.6 * room.height;
  // Layout sizes are scaled; dividing by `uiSize(1)` brings them back to design units, in which
  // the limits are given.
  const height = (room.height - (isBeside ? 0 : words.height)) / uiSize(1);
  // With 260 units left: (260 - 40) / 1.22 gives 180, cut to 168. With 100 left it gives 49, and
  // the photo is omitted.
  const size = Math.min(LARGEST, Math.floor((height - MARGINS) / HALO));
  return (
    <View onLayout={measureRoom} style={styles.room}>
      <ScrollView contentContainerStyle={[styles.person, isBeside && styles.beside]} alwaysBounceVertical={false}>
        {words.height > 0 && size >= SMALLEST && (
          <CallAvatar
            name={contact.name}
            photo={contact.photo || contact.profilePhoto}
            size={size}
            halo={HALO * size}
          />
        )}
        <View onLayout={measureWords} style={[styles.words, isBeside && styles.wordsBeside]}>
          {children}
        </View>
      </ScrollView>
    </View>
  );
}

function useLaidOut() {
  const [size, setSize] = useState({ width: 0, height: 0 });
  const measure = ({ nativeEvent: { layout } }: LayoutChangeEvent) => {
    const { width, height } = layout;
    // Returning the known object for an equal size lets React skip the redraw.
    setSize(known => (known.width === width && known.height === height ? known : { width, height }));
  };
  return [size, measure] as const;
}

const styles = StyleSheet.create({
  room: { flex: 1, minHeight: 0, alignSelf: 'stretch' },
  person: { flexGrow: 1, alignItems: 'center', justifyContent: 'center' },
  beside: { flexDirection: 'row', gap: uiSize(24) },
  words: {
    alignItems: 'center',
    alignSelf: 'center',
    maxWidth: uiSize(440),
    gap: uiSize(6),
    paddingHorizontal: uiSize(24),
    paddingBottom: uiSize(12),
  },
  wordsBeside: { flexShrink: 1 },
});
