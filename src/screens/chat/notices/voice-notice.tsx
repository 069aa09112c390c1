import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { VoiceRecordingControls } from '@/screens/media/recording/use-voice-recording';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { noticeStyles } from './notice-styles';

/** What becomes of a recording, above the composer. */
export function VoiceNotice({ voice: { error, processing } }: { voice: VoiceRecordingControls }) {
  useLanguage();
  if (error) {
    return (
      <TransientNotice accessibilityRole="alert" style={[noticeStyles.plate, noticeStyles.failure]}>
        {t(error)}
      </TransientNotice>
    );
  }
  if (!processing) return null;
  return (
    <SectionText accessibilityLiveRegion="polite" style={[noticeStyles.plate, noticeStyles.success]}>
      {t('Отправляем голосовое сообщение…')}
    </SectionText>
  );
}
