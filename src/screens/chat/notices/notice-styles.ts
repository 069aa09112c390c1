import { StyleSheet } from 'react-native';
import { chatUiSize } from '@/ui/kit/text/chat-scale';

/** How the short texts look that lie on the wallpaper. */
export const noticeStyles = StyleSheet.create({
  plate: {
    alignSelf: 'center',
    marginHorizontal: chatUiSize(12),
    marginBottom: chatUiSize(6),
    paddingHorizontal: chatUiSize(12),
    paddingVertical: chatUiSize(5),
    borderRadius: chatUiSize(12),
    overflow: 'hidden',
    fontSize: chatUiSize(13),
    textAlign: 'center',
  },
  sheet: {
    marginHorizontal: chatUiSize(12),
    marginBottom: chatUiSize(6),
    paddingHorizontal: chatUiSize(12),
    paddingTop: chatUiSize(8),
    borderRadius: chatUiSize(12),
  },
  words: { fontSize: chatUiSize(13) },
  event: { color: '#f4f8fc', backgroundColor: '#1b2c3cb3' },
  success: { color: '#17603f', backgroundColor: '#e3f6ea' },
  failure: { color: '#a3283a', backgroundColor: '#fdecee' },
});
