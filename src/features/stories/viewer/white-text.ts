import { StyleSheet } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';

/** Words and buttons that lie on a photo or video, whatever the theme. */
export const onPicture = StyleSheet.create({
  text: { fontSize: uiSize(15), lineHeight: uiSize(20), color: '#ffffff' },
  small: { fontSize: uiSize(12), lineHeight: uiSize(16), color: '#ffffffcc' },
  centred: { textAlign: 'center' },
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(8) },
  bar: { width: '100%', maxWidth: uiSize(560), alignSelf: 'center', paddingHorizontal: uiSize(12) },
  pill: {
    minHeight: uiSize(44),
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(22),
    backgroundColor: '#00000073',
  },
  pressed: { opacity: 0.6 },
  faded: { opacity: 0.45 },
});
