import { useEffect, useState, useSyncExternalStore } from 'react';
import { Pressable, View } from 'react-native';
import { effectiveCallQualityLimits } from '@/calls/quality/quality-access';
import { QUALITY_MODES, qualityOptions } from '@/calls/quality/quality-choices';
import { loadVoiceQuality, saveVoiceQuality, voiceQuality, watchVoiceQuality } from '@/calls/quality/quality-settings';
import type { VoiceQualityMode } from '@/calls/session/peer-session';
import type { CallState } from '@/calls/state/call-state';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { choiceProps } from '@/ui/kit/pages/choice-props';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { useQualityAccess } from './use-quality-access';

export function useVoiceQuality(): VoiceQualityMode {
  useEffect(() => void loadVoiceQuality(), []);
  return useSyncExternalStore(watchVoiceQuality, voiceQuality, voiceQuality);
}

/** What the voice may take, for those who may choose. `state` is that of a running call. */
export function VoiceQualityChoices({ state }: { state?: CallState['quality'] }) {
  useLanguage();
  useThemePreference();
  const isAllowed = useQualityAccess();
  const chosen = useVoiceQuality();
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState('');
  if (!isAllowed) return null;

  const select = async (mode: VoiceQualityMode) => {
    setSaving(true);
    setFailure('');
    await saveVoiceQuality(mode).catch(() => setFailure('Не удалось сохранить выбор. Попробуйте ещё раз.'));
    setSaving(false);
  };
  const error = failure || state?.error;
  return (
    <View style={{ gap: uiSize(14) }}>
      <SectionText style={g.body}>
        {t('Качество вашего голоса для собеседника.')}{' '}
        {t('Автоматический режим подстраивается под скорость соединения.')}
      </SectionText>
      <View accessibilityRole="radiogroup" accessibilityLabel={t('Режим качества связи')} style={{ gap: uiSize(8) }}>
        {QUALITY_MODES.map(mode => {
          const title = t(qualityOptions[mode].title);
          const rates = ratesOf(mode);
          return (
            <Pressable
              key={mode}
              {...choiceProps('radio', mode === chosen)}
              accessibilityLabel={`${title}, ${rates}`}
              disabled={isSaving}
              onPress={() => void select(mode)}
              style={[looks.option, mode === chosen && looks.chosen]}
            >
              <SectionText style={[g.label, g.flex]}>{title}</SectionText>
              <SectionText style={g.small}>{rates}</SectionText>
            </Pressable>
          );
        })}
      </View>
      {error && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}

/** As "24–32 kbit/s", within what the server allows. */
function ratesOf(mode: VoiceQualityMode): string {
  const { audioKbps } = effectiveCallQualityLimits();
  const rates = qualityOptions[mode].rates.map(rate => Math.min(rate, audioKbps));
  const [lowest, highest] = [Math.min(...rates), Math.max(...rates)];
  return t('{0} кбит/с', [lowest === highest ? lowest : `${lowest}–${highest}`]);
}

const looks = themedStyles(() => ({
  option: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(50),
    paddingHorizontal: uiSize(14),
    borderWidth: uiSize(1),
    borderRadius: uiSize(14),
    borderColor: colors.line,
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blueLight },
}));
