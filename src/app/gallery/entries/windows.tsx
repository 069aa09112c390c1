import { useState } from 'react';
import { Pressable, View } from 'react-native';
import { AppText } from '@/ui/kit/text/app-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SequencedModal, type SequencedModalProps } from '@/ui/kit/windows/sequenced-modal';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

const looks: Record<string, SequencedModalProps> = {
  Fade: { animationType: 'fade', transparent: true },
  Slide: { animationType: 'slide' },
  'Edge to edge': { edgeToEdgeBarStyle: 'light-content' },
  'Edge to edge, dark': { edgeToEdgeBarStyle: 'dark-content' },
};

function Button({ label, onPress }: { label: string; onPress: () => void }) {
  return (
    <Pressable
      accessibilityRole="button"
      onPress={onPress}
      style={{ padding: uiSize(12), borderRadius: uiSize(12), backgroundColor: colors.blueLight }}
    >
      <AppText style={{ color: colors.ink }}>{label}</AppText>
    </Pressable>
  );
}

/** Each window opens the next one above it. */
function Windows({ above = 0 }: { above?: number }) {
  const [open, setOpen] = useState('');
  const close = () => setOpen('');
  return (
    <View style={{ gap: uiSize(8), padding: uiSize(20 + 20 * above), backgroundColor: colors.surface }}>
      {Object.entries(looks).map(([name, look]) => (
        <View key={name}>
          <Button label={`${name} ${above + 1}`} onPress={() => setOpen(name)} />
          <SequencedModal {...look} visible={open === name} onRequestClose={close}>
            {open === name && <Windows above={above + 1} />}
            <Button label={`Close ${above + 1}`} onPress={close} />
          </SequencedModal>
        </View>
      ))}
    </View>
  );
}

export const entry: GalleryEntry = { title: 'Windows', draw: () => <Windows /> };
