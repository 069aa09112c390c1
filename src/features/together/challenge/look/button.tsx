import { Pressable, StyleSheet } from 'react-native';
import { useLanguage } from '@/core/i18n/use-language';
import { useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';
import { Words } from './words';

export type ChallengeAction = {
  id: string;
  /** Translated. */
  label: string;
  onPress: () => void;
  /** What the page is for. */
  primary?: boolean;
  disabled?: boolean;
  /** It shares a row with others. */
  isShared?: boolean;
};

export function ChallengeButton(action: ChallengeAction) {
  const { id, label, onPress, primary = false, disabled = false, isShared = false } = action;
  useLanguage();
  const { ink, primaryInk } = useChallengeLook();
  const unit = useUnits();
  return (
    <Pressable
      testID={id}
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityState={{ disabled }}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { minHeight: Math.max(44, unit(25)), paddingHorizontal: unit(6), paddingVertical: unit(4) },
        isShared && styles.shared,
        pressed && styles.pressed,
        disabled && styles.disabled,
      ]}
    >
      <ChallengeSurface kind={primary ? 'primary' : 'secondary'} />
      <Words size={9.6} centred colour={primary ? primaryInk : ink} style={{ fontWeight: '600' }}>
        {label}
      </Words>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { alignItems: 'center', justifyContent: 'center' },
  shared: { flex: 1 },
  pressed: { opacity: 0.86 },
  disabled: { opacity: 0.62 },
});
