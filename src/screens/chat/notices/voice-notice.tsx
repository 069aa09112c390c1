/*
 * Shows one plate at most: a failure goes before the sending state, and with neither there is
 * nothing to draw.
 */
import { t } from '@/core/i18n/language';
import type { VoiceRecordingControls } from '@/screens/media/recording/use-voice-recording';
import { FailurePlate, StatePlate } from './notice-plates';

/** What becomes of a recording, above the composer. */
export function VoiceNotice({ voice: { error, processing } }: { voice: VoiceRecordingControls }) {
  if (error) {
    return <FailurePlate>{t(error)}</FailurePlate>;
  }
  if (!processing) return null;
  return <StatePlate>{t('Отправляем голосовое сообщение…')}</StatePlate>;
}
