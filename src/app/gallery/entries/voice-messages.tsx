import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { AndroidVoiceMessageBody } from '@/screens/media/playback/voice-body';
import { EnvelopeVoiceRecorder } from '@/screens/media/recording/envelope-recorder';
import { useVoiceRecording } from '@/screens/media/recording/use-voice-recording';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

const waveform = Array.from({ length: 36 }, (_, index) => Math.abs(Math.sin(index / 2) * Math.cos(index / 7)));
const playback = {
  playing: false,
  pending: false,
  position: 0,
  duration: 83,
  rate: 1,
  ended: false,
  error: '',
  waveform,
};
const states = [
  { playback, disabled: true, error: '' },
  { playback: { ...playback, playing: true, position: 31, rate: 1.5 }, disabled: false, error: '' },
  { playback, disabled: false, error: 'Не удалось включить звук. Нажмите воспроизведение ещё раз.' },
];

const nothing = () => {};

function VoiceMessages() {
  const [position, setPosition] = useState(20);
  const recorder = useVoiceRecording(async () => {}, true, undefined, { pauseOnRelease: true });
  const handlers = { onPlay: nothing, onSpeed: nothing, onRetry: nothing, onSeek: setPosition };
  return (
    <View style={styles.page}>
      {[...states, { playback: { ...playback, position }, disabled: false, error: '' }].map((state, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <View key={index} style={[styles.bubble, { backgroundColor: colors.incoming }]}>
          <AndroidVoiceMessageBody {...state} {...handlers} />
        </View>
      ))}
      <EnvelopeVoiceRecorder recorder={recorder} disabled={false} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: 12, padding: 8 },
  bubble: { alignSelf: 'flex-start', maxWidth: '86%', padding: 14, borderRadius: 20 },
});

export const entry: GalleryEntry = { title: 'Voice messages', draw: VoiceMessages };
