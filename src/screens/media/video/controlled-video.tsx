import { useState } from 'react';
import { StatusBar, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { CONTROLS_FILL_SCREEN, VideoView, type VideoViewProps } from '@/platform/video-view';
import { useScreenInsets } from '@/platform/window-frame';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';

/** A video with the device's own controls, which can fill the screen. */
export function ControlledVideo(props: Omit<VideoViewProps, 'hasControls'>) {
  useLanguage();
  const insets = useScreenInsets();
  const [isFull, setFull] = useState(false);
  if (CONTROLS_FILL_SCREEN) return <VideoView {...props} hasControls />;
  // A player has one view at a time.
  if (!isFull) {
    return (
      <>
        <VideoView {...props} hasControls />
        <IconButton
          icon="fullscreen"
          color="#ffffff"
          label={t('На весь экран')}
          onPress={() => setFull(true)}
          style={styles.edge}
        />
      </>
    );
  }
  const leave = () => setFull(false);
  return (
    <SequencedModal animationType="fade" edgeToEdgeBarStyle="light-content" onRequestClose={leave}>
      <StatusBar hidden />
      <View aria-modal style={styles.screen}>
        <VideoView {...props} fit="contain" hasControls />
        <IconButton
          icon="fullscreenExit"
          color="#ffffff"
          label={t('Выйти из полноэкранного режима')}
          onPress={leave}
          style={[styles.edge, { right: insets.right }]}
        />
      </View>
    </SequencedModal>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: '#000000' },
  // Above and below stand the controls of video and page.
  edge: {
    position: 'absolute',
    top: '50%',
    right: 0,
    marginTop: -22,
    borderRadius: 22,
    backgroundColor: '#00000066',
  },
});
