/*
 * Offers the voice quality modes as a radio group and shares the hook that reads the chosen one.
 * The mode lives in a settings store outside React: the hook loads and watches it, and the group
 * saves through it, so there is no local copy of the choice to keep in step. For a user without
 * access nothing is drawn.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { effectiveCallQualityLimits } from '@/calls/quality/quality-access';
import { QUALITY_MODES, qualityOptions } from '@/calls/quality/quality-choices';
import { loadVoiceQuality, saveVoiceQuality, voiceQuality, watchVoiceQuality } from '@/calls/quality/quality-settings';
import type { VoiceQualityMode } from '@/calls/session/peer-session';
import type { CallState } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { QualityOptions } from './quality-options';
import { useQualityAccess } from './use-quality-access';

export function useVoiceQuality(): VoiceQualityMode {
  // `void` makes the effect return nothing; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void loadVoiceQuality(), []);
  return useSyncExternalStore(watchVoiceQuality, voiceQuality);
}

/** What the voice may take, for those who may choose. `state` is that of a running call. */
export function VoiceQualityChoices({ state }: { state?: CallState['quality'] }) {
  const isAllowed = useQualityAccess();
  const chosen = useVoiceQuality();
  if (!isAllowed) return null;
  return (
    <>
      <SectionText style={g.body}>
        {t('Качество вашего голоса для собеседника.')}{' '}
        {t('Автоматический режим подстраивается под скорость соединения.')}
      </SectionText>
      <QualityOptions
        label={t('Режим качества связи')}
        options={QUALITY_MODES.map(mode => ({ mode, title: t(qualityOptions[mode].title), detail: ratesOf(mode) }))}
        chosen={chosen}
        save={saveVoiceQuality}
        error={state?.error}
      />
    </>
  );
}

/** As "24–32 kbit/s", within what the server allows. */
function ratesOf(mode: VoiceQualityMode): string {
  const { audioKbps } = effectiveCallQualityLimits();
  // Caps the rates by the limit: with rates 24 and 32, a limit of 28 gives "24–28", and a limit of
  // 20 turns both into 20, shown as a single number.
  const rates = qualityOptions[mode].rates.map(rate => Math.min(rate, audioKbps));
  const [lowest, highest] = [Math.min(...rates), Math.max(...rates)];
  return t('{0} кбит/с', [lowest === highest ? lowest : `${lowest}–${highest}`]);
}
