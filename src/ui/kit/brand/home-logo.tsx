import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { uiSize } from '../text/ui-scale';
import { goToAppHome } from './app-home';
import { BrandText } from './wordmark';

type HomeLogoProps = {
  /** Called before the way home. */
  onPress?: () => void;
  style?: StyleProp<ViewStyle>;
  compact?: boolean;
  size?: number;
  /** On the home page itself, where the name stands a little smaller. */
  home?: boolean;
  /** On the bar at the top, which is dark in some themes. */
  onHeader?: boolean;
};

/** The app's name at the top of a page: pressed, it leads home. */
export function HomeLogo({
  onPress,
  style,
  compact = false,
  size = compact ? 22 : 36,
  home = false,
  onHeader,
}: HomeLogoProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('RUVI — на главный экран')}
      onPress={() => {
        onPress?.();
        goToAppHome();
      }}
      style={[styles.logo, style]}
    >
      <BrandText interactive={false} enlargeAndroid={!home} size={size} onHeader={onHeader} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  logo: { minHeight: uiSize(44), justifyContent: 'center', alignItems: 'flex-start' },
});
