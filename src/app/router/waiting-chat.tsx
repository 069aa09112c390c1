import { StyleSheet, View } from 'react-native';
import { createKeptRecord } from '@/basics/use-part';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** The name of a chat whose notice was tapped while something was being made that would go with its screen; else empty. */
export const waitingChat = createKeptRecord('');

export function tellWaitingChat(name: string): void {
  if (name === waitingChat.current()) return;
  waitingChat.put(name);
  waitingChat.notify();
}

/** A strip above everything else that says where the tap has gone. */
export function WaitingChat({ name }: { name: string }) {
  useLanguage();
  useThemePreference();
  return (
    <View style={looks.strip}>
      <SectionText accessibilityLiveRegion="polite" style={looks.text}>
        {t('Чат «{0}» откроется, когда вы здесь закончите.', [name])}
      </SectionText>
    </View>
  );
}

const looks = themedStyles(() => ({
  strip: {
    paddingHorizontal: uiSize(18),
    paddingVertical: uiSize(10),
    borderBottomWidth: StyleSheet.hairlineWidth,
    borderBottomColor: colors.line,
    backgroundColor: colors.blueLight,
  },
  text: { fontSize: uiSize(14), lineHeight: uiSize(19), color: colors.ink },
}));
