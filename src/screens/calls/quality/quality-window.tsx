/*
 * Lays a modal card with a title row and a scrolling body over what is on the screen. It holds no
 * state: the parent owns `isOpen`, and a request to close, such as the back button on Android,
 * just calls `onClose`.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { cardLooks } from '@/ui/kit/windows/card-looks';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { callColors } from '../call-look';

type QualityWindowProps = {
  isOpen: boolean;
  /**
   * Must set `isOpen` to false in the parent, or the window stays.
   */
  onClose: () => void;
  /** Translated. */
  title: string;
  /** Beside the title. */
  corner?: ReactNode;
  children: ReactNode;
};

/** A card over the app or a call, for what has to do with the connection. */
export function QualityWindow({ isOpen, onClose, title, corner, children }: QualityWindowProps) {
  return (
    <SequencedModal visible={isOpen} transparent animationType="fade" onRequestClose={onClose}>
      <View style={[cardLooks.room, styles.veil]}>
        <View aria-modal style={[cardLooks.card, styles.card]}>
          <View style={g.row}>
            <SectionText accessibilityRole="header" style={[g.heading, g.flex]}>
              {title}
            </SectionText>
            {corner}
          </View>
          <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
            {children}
          </ScrollView>
        </View>
      </View>
    </SequencedModal>
  );
}

/**
 * `flexGrow: 0` undoes the growing that a ScrollView has by default, so a short body gives a short
 * card. It can still shrink, which lets a long body scroll when the card's height is limited.
 */
const styles = StyleSheet.create({
  veil: { backgroundColor: callColors.veil },
  card: {
    maxWidth: uiSize(420),
    padding: uiSize(20),
    gap: uiSize(10),
    borderRadius: uiSize(24),
  },
  scroll: { flexGrow: 0 },
  content: { gap: uiSize(12) },
});
