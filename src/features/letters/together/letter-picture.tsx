/*
 * Shows a photo of a letter at two sizes: on the paper, and filling the window after a press.
 * `TogetherImage` owns the open state and passes it to a modal; the request to close, the back
 * gesture and the button all end in the same state change. An incoming call or a cover over the
 * letter closes the full view, too.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { t } from '@/core/i18n/language';
import { useInsets } from '@/platform/window-frame';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { useHub } from '@/screens/shell/messenger-context';
import { SectionText } from '@/ui/kit/text/section-text';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { TogetherBackSurface } from '@/ui/kit/windows/swipe-back';
import { EnvelopeMediaFrame } from '../look/media-frame';

type LetterPictureProps = { item: OpenMedium; onPress: () => void; disabled?: boolean };

/** A photo on the paper of its letter. */
export function LetterPicture({ item, onPress, disabled = false }: LetterPictureProps) {
  // The picture keeps its proportions within a fixed height, so a tall or wide photo leaves room
  // at its sides instead of being cropped.
  return (
    <EnvelopeMediaFrame>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Просмотр фото')}
        disabled={disabled}
        onPress={onPress}
        style={styles.picture}
      >
        <LocalPicture uri={item.uri} resizeMode="contain" />
      </Pressable>
    </EnvelopeMediaFrame>
  );
}

/** A photo that fills the window when it is pressed, also while people talk about it. */
export function TogetherImage({ item, suspended }: { item: OpenMedium; suspended: boolean }) {
  const [isOpen, setOpen] = useState(false);
  // The letter has the call that rings, which nobody could answer below the photo.
  const isCalled = useHub(hub => hub?.calls.current?.phase === 'incoming');
  // Set while rendering, so React renders again before the open modal reaches the screen. `isOpen`
  // in the condition ends this after one round. As the state itself is reset, the photo doesn't
  // spring open again when the call or the cover is gone. Phase 'active' doesn't count: people may
  // look at it while they talk.
  if (isOpen && (suspended || isCalled)) setOpen(false);
  return (
    <>
      <LetterPicture item={item} disabled={suspended} onPress={() => setOpen(true)} />
      <SequencedModal visible={isOpen} animationType="fade" onRequestClose={() => setOpen(false)}>
        <WholePicture item={item} onClose={() => setOpen(false)} />
      </SequencedModal>
    </>
  );
}

function WholePicture({ item, onClose }: { item: OpenMedium; onClose: () => void }) {
  // The insets are padding inside the dark page: its colour reaches the window's edges while photo
  // and button stay clear of them.
  const { top, bottom } = useInsets();
  return (
    <TogetherBackSurface captureHorizontal screenKey={item.uri} onBack={onClose}>
      <View aria-modal style={[styles.page, { paddingTop: top, paddingBottom: bottom }]}>
        <View style={styles.whole}>
          <LocalPicture uri={item.uri} label={item.name} resizeMode="contain" />
        </View>
        <Pressable accessibilityRole="button" accessibilityLabel={t('Закрыть')} onPress={onClose} style={styles.close}>
          <SectionText style={styles.label}>{t('Закрыть')}</SectionText>
        </Pressable>
      </View>
    </TogetherBackSurface>
  );
}

const styles = StyleSheet.create({
  picture: { height: 270 },
  page: { flex: 1, backgroundColor: '#14110f' },
  whole: { flex: 1 },
  close: { minHeight: 56, alignItems: 'center', justifyContent: 'center' },
  label: { fontSize: 17, color: '#ffffff' },
});
