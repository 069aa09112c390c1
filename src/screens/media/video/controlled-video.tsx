import { useState } from 'react';
import { StatusBar, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { CONTROLS_FILL_SCREEN, VideoView, type VideoViewProps } from '@/platform/video-view';
import { useScreenInsets } from '@/platform/window-frame';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';

/** A video with the device's own controls, with which it can fill the screen and be muted. Those of a phone do neither. */
export function ControlledVideo(props: Omit<VideoViewProps, 'hasControls'>) {
  const insets = useScreenInsets();
  const [isFull, setFull] = useState(false);
  const [isMuted, setMuted] = useState(false);
  if (CONTROLS_FILL_SCREEN) return <VideoView {...props} hasControls />;
  const sound = (
    <IconButton
      icon={isMuted ? 'speakerOff' : 'speaker'}
      color="#ffffff"
      label={t(isMuted ? 'Включить звук' : 'Выключить звук')}
      onPress={() => {
        props.player.setMuted(!isMuted);
        setMuted(!isMuted);
      }}
      style={[styles.edge, { left: isFull ? insets.left : 0 }]}
    />
  );
  // A player has one view at a time.
  if (!isFull) {
    return (
      <>
        <VideoView {...props} hasControls />
        {sound}
        <IconButton
          icon="fullscreen"
          color="#ffffff"
          label={t('На весь экран')}
          onPress={() => setFull(true)}
          style={[styles.edge, styles.right]}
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
        {sound}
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
    marginTop: -22,
    borderRadius: 22,
    backgroundColor: '#00000066',
  },
  right: { right: 0 },
});
