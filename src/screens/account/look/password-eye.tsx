import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { colors } from '@/ui/theme/themed-styles';

/** Keeps what is typed out from under the eye. */
export const besideEye = { paddingRight: 46 };

type PasswordEyeProps = { isShown: boolean; onPress: () => void };

/** Shows and hides what was typed. It stands in the right end of the field before it. */
export function PasswordEye({ isShown, onPress }: PasswordEyeProps) {
  return (
    <IconButton
      icon="eye"
      size={20}
      color={isShown ? colors.blue : colors.muted}
      label={t(isShown ? 'Скрыть пароль' : 'Показать пароль')}
      onPress={onPress}
      style={styles.eye}
    />
  );
}

const styles = StyleSheet.create({
  eye: { position: 'absolute', right: 0, top: 0 },
});
