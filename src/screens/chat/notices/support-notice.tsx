import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { noticeStyles } from './notice-styles';

/** Says in the chat with the support who reads along. */
export function SupportChatNotice() {
  return (
    <SectionText style={[noticeStyles.plate, { color: colors.ink, backgroundColor: `${colors.surface}b3` }]}>
      {t('Сообщения в этом чате направляются в службу поддержки.')}
    </SectionText>
  );
}
