/*
 * Shows a button to the cache settings below a message for which a warning receipt is known. The
 * receipts live outside React, so the button follows them through a subscription and can come or
 * go while the message stays on screen.
 */
import { useSyncExternalStore } from 'react';
import { Pressable, type StyleProp, type ViewStyle } from 'react-native';
import { t } from '@/core/i18n/language';
import { hasCacheWarningReceipt, openCacheSettings, watchCacheWarningReceipts } from '@/screens/shell/cache-warnings';
import { useHub } from '@/screens/shell/messenger-context';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type CacheWarningActionProps = { peer: string; messageId: string; style?: StyleProp<ViewStyle> };

/** Leads to the cache from the message of the support that warns of it; nothing below any other message. */
export function CacheWarningAction({ peer, messageId, style }: CacheWarningActionProps) {
  const owner = useHub(hub => hub?.publicKey);
  // The snapshot is a plain boolean, so news about other messages doesn't draw this one again.
  const isWarning = useSyncExternalStore(watchCacheWarningReceipts, () =>
    hasCacheWarningReceipt(owner, peer, messageId),
  );
  // Without an owner there is nothing to open the settings for, whatever the receipts say. The
  // check comes after both hooks, which must run on each render.
  if (!owner || !isWarning) return null;
  return (
    <Pressable accessibilityRole="button" onPress={() => openCacheSettings(owner)} style={[looks.button, style]}>
      <SectionText style={looks.text}>{t('Управлять кешем')}</SectionText>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  button: {
    justifyContent: 'center',
    minHeight: chatUiSize(44),
    paddingHorizontal: chatUiSize(14),
    borderWidth: 1,
    borderColor: colors.line,
    borderRadius: chatUiSize(14),
    backgroundColor: colors.surface,
  },
  text: { fontSize: chatUiSize(14), fontWeight: '600', color: colors.blue },
}));
