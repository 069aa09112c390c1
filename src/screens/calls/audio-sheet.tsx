/*
 * Shows the sound settings of a video call in a sheet over a dark veil: the choice of output
 * above, the voice quality below. The parent owns `isOpen`, and the veil, the close button and the
 * modal's own close request merely call `onClose`. The sheet closes once the parent passes
 * `isOpen` as false.
 */
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useScreenInsets } from '@/platform/window-frame';
import { CloseButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { callColors } from './call-look';
import { OutputList } from './controls/audio-output';
import { CallVoiceQuality } from './quality/call-voice-quality';
import type { ShownCall } from './shown-call';

type AudioSheetProps = { call: ShownCall; isOpen: boolean; onClose: () => void };

/** Where a video call is heard, and how well. */
export function AudioSheet({ call, isOpen, onClose }: AudioSheetProps) {
  // The inset is added as it is and only the sheet's own 20 units are scaled: an inset of 34 gives
  // 34 + `uiSize(20)`.
  const insets = useScreenInsets();
  // `session` is the key of `OutputList`, which makes its output control once per mount. Without
  // the key a new call would go on switching the outputs of the one before.
  const { session, calls, quality } = call;
  return (
    <SequencedModal visible={isOpen} transparent animationType="fade" onRequestClose={onClose}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Закрыть настройки звука')}
        onPress={onClose}
        style={styles.veil}
      />
      <View aria-modal style={[styles.sheet, { paddingBottom: insets.bottom + uiSize(20) }]}>
        <View style={styles.head}>
          <SectionText accessibilityRole="header" style={styles.title}>
            {t('Звук видеозвонка')}
          </SectionText>
          <CloseButton size={22} color={callColors.ink} label={t('Закрыть настройки звука')} onPress={onClose} />
        </View>
        <ScrollView contentContainerStyle={styles.content}>
          <OutputList key={session} calls={calls} />
          <CallVoiceQuality state={quality} />
        </ScrollView>
      </View>
    </SequencedModal>
  );
}

/**
 * The veil fills the modal and the sheet lies over it at the bottom. With at most 80% of the
 * height, the sheet leaves a strip of veil that can still be pressed to close it.
 */
const styles = StyleSheet.create({
  veil: { flex: 1, backgroundColor: '#0d1622a6' },
  sheet: {
    position: 'absolute',
    bottom: 0,
    width: '100%',
    maxWidth: uiSize(540),
    maxHeight: '80%',
    alignSelf: 'center',
    paddingTop: uiSize(12),
    paddingHorizontal: uiSize(20),
    borderTopLeftRadius: uiSize(26),
    borderTopRightRadius: uiSize(26),
    backgroundColor: callColors.scene,
  },
  head: { flexDirection: 'row', alignItems: 'center' },
  title: { flex: 1, fontSize: uiSize(20), lineHeight: uiSize(27), fontWeight: '600', color: callColors.ink },
  content: { gap: uiSize(12), paddingTop: uiSize(8) },
});
