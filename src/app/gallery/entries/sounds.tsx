import { useState } from 'react';
import { Pressable, StyleSheet, Text, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { androidAudio } from '@/native/android-audio';
import { localAsset, nativeAlertAssets } from '@/ui/sounds/packaged-sounds';
import { messageToneNames, ringtoneNames, selectedNativeRingtones } from '@/ui/sounds/tones';
import type { GalleryEntry } from '../entries';

const names: Readonly<Record<string, string>> = { ...ringtoneNames, ...selectedNativeRingtones, ...messageToneNames };
const callTones = ['incoming', 'outgoing', 'connecting', 'busy'];

/** Plays past the preferences: everything here is meant to be heard. */
function Sounds() {
  const [playing, setPlaying] = useState('');

  async function toggle(id: string) {
    const audio = androidAudio();
    await Promise.all([audio.stopAlert(), audio.stopRinging()]);
    const next = id === playing ? '' : id;
    setPlaying(next);
    if (callTones.includes(next)) await audio.ring(next, '', true, false, 'speaker');
    else if (next) await audio.playAlert(await localAsset(next));
  }

  return (
    <View style={styles.list}>
      {[...Object.keys(nativeAlertAssets), ...callTones].map(id => (
        <Pressable
          key={id}
          accessibilityRole="button"
          style={[styles.sound, id === playing && styles.playing]}
          onPress={() => void toggle(id)}
        >
          <Text style={styles.name}>{names[id] ? t(names[id]) : id}</Text>
          <Text style={styles.id}>{callTones.includes(id) ? 'call tone without a file' : id}</Text>
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  sound: { paddingVertical: 8, paddingHorizontal: 12, borderRadius: 12, backgroundColor: '#eceaf1' },
  playing: { backgroundColor: '#cfe3d4' },
  name: { fontSize: 14, color: '#1d1b20' },
  id: { fontSize: 11, color: '#6b7280' },
});

export const entry: GalleryEntry = { title: 'Sounds', draw: () => <Sounds /> };
