import { ActivityIndicator } from 'react-native';
import { colors } from '../../theme/themed-styles';
import { g } from './page-styles';

/** In the middle of a page that isn't there yet. */
export function LoadingSpinner() {
  return <ActivityIndicator style={g.flex} color={colors.blue} />;
}
