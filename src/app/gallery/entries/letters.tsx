/*
 * Shows the letters launcher card beneath confetti that starts over with each press of the card.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { Confetti } from '@/features/letters/celebration/envelope-celebration';
import { AndroidSocialLauncherCard } from '@/screens/home/board/letters-launcher';
import { uiSize } from '@/ui/kit/text/ui-scale';
import type { GalleryEntry } from '../entries';

/** Each press celebrates anew. */
function Celebration() {
  // The number is the key of Confetti: a press changes it, and React mounts a fresh Confetti in
  // place of the old one.
  const [round, setRound] = useState(0);
  return (
    <View style={{ height: uiSize(300), justifyContent: 'flex-end' }}>
      <Confetti key={round} />
      <AndroidSocialLauncherCard onPress={() => setRound(round + 1)} />
    </View>
  );
}

export const entry: GalleryEntry = { title: 'Letters', draw: () => <Celebration /> };
