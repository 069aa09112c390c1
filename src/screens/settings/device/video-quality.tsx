/*
 * Draws the choice of video quality for calls, for users who are allowed to make it. The chosen
 * mode lives outside React in the quality settings; the component subscribes to it and keeps no
 * copy of its own. `QualityOptions` gets the modes with translated texts and saves straight to
 * those settings.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { VIDEO_QUALITY_MODES, videoQualityOptions } from '@/calls/quality/quality-choices';
import {
  loadVideoQuality,
  saveVideoQuality,
  videoQuality,
  videoQualityLimit,
  watchVideoQuality,
} from '@/calls/quality/quality-settings';
import { t } from '@/core/i18n/language';
import { QualityOptions } from '@/screens/calls/quality/quality-options';
import { useQualityAccess } from '@/screens/calls/quality/use-quality-access';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';

/** What the picture of calls may take, for those who may choose. */
export function VideoQualityChoices() {
  const isAllowed = useQualityAccess();
  const chosen = useSyncExternalStore(watchVideoQuality, videoQuality);
  // Asks for the stored choice once on mount. `void` drops the promise, since an effect may return
  // nothing but a cleanup function.
  useEffect(() => void loadVideoQuality(), []);
  // Must follow the hooks, so that their order stays the same when access changes.
  if (!isAllowed) return null;
  return (
    <>
      <SectionText accessibilityRole="header" style={g.label}>
        {t('Видео во время звонка')}
      </SectionText>
      <SectionText style={g.body}>
        {t('При слабом соединении качество снижается автоматически в любом режиме.')}
      </SectionText>
      <QualityOptions
        label={t('Качество видео')}
        options={VIDEO_QUALITY_MODES.map(mode => {
          // The limit is divided by 1000 for the text: 1500 would be passed on as 1.5.
          const { title, detail } = videoQualityOptions[mode];
          return { mode, title: t(title), detail: t(detail, [videoQualityLimit(mode) / 1000]) };
        })}
        chosen={chosen}
        save={saveVideoQuality}
      />
    </>
  );
}
