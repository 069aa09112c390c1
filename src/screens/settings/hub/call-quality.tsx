/*
 * Gathers the voice, video and speed parts of the quality page in one card. Users who may not
 * choose get a sentence saying that quality adapts by itself.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useQualityAccess } from '@/screens/calls/quality/use-quality-access';
import { VoiceQualityChoices } from '@/screens/calls/quality/voice-quality-choices';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { ConnectionSpeedTest } from '../device/speed-test';
import { VideoQualityChoices } from '../device/video-quality';

/** The quality of calls, where the server lets the user choose it. */
export function CallQuality() {
  // `VideoQualityChoices` and `ConnectionSpeedTest` ask for access again themselves, so they don't
  // depend on this check.
  if (!useQualityAccess()) {
    return <SectionText style={g.body}>{t('Качество звонков подстраивается автоматически.')}</SectionText>;
  }
  return (
    <View style={g.card}>
      <VoiceQualityChoices />
      <VideoQualityChoices />
      <ConnectionSpeedTest />
    </View>
  );
}
