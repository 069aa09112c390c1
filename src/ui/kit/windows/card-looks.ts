import { colors, themedStyles } from '../../theme/themed-styles';
import { uiSize } from '../text/ui-scale';

/** A small window in the middle of the screen: the room around it, and its card. */
export const cardLooks = themedStyles(() => ({
  room: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: uiSize(16) },
  card: {
    width: '100%',
    maxWidth: uiSize(360),
    maxHeight: '90%',
    borderRadius: uiSize(22),
    overflow: 'hidden',
    backgroundColor: colors.surface,
  },
}));
