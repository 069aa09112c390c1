/*
 * Builds the settings card where a look is chosen for each of the two modes of letters. Each mode
 * has its own row of choices, and what is picked goes straight to that mode's preferences, so this
 * code keeps no copy of the choice.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { ServiceThemeChoices } from '@/ui/kit/controls/service-theme-choices';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type EnvelopeMode, envelopeLooks, envelopeStyles } from '../looks/look-list';
import { envelopePreferences, type StyleOf, useEnvelopeAppearance } from './appearance';

/** For the settings: how the letters of both modes look. */
export function EnvelopeLooks() {
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={[g.heading, { fontSize: uiSize(22) }]}>
        {t('Оформление конвертов')}
      </SectionText>
      <ModeLooks mode="support" label={t('Открой, когда понадобится')} />
      <ModeLooks mode="together" label={t('Откроем вместе')} />
    </View>
  );
}

/**
 * The type parameter ties the offered ids and the saved choice to one mode, so a style of the
 * other mode cannot be passed by mistake.
 */
function ModeLooks<Mode extends EnvelopeMode>({ mode, label }: { mode: Mode; label: string }) {
  const styles: readonly StyleOf<Mode>[] = envelopeStyles[mode];
  // The system's choice comes first and has no artwork; the rest keep the order of
  // `envelopeStyles`.
  return (
    <ServiceThemeChoices<StyleOf<Mode> | 'system'>
      label={label}
      testPrefix={`envelope-theme-${mode}`}
      options={[
        { id: 'system', name: t('Как в системе') },
        ...styles.map(id => ({ id, name: t(envelopeLooks[id].name), artwork: envelopeLooks[id].art })),
      ]}
      selected={useEnvelopeAppearance(mode).choice}
      onSelect={envelopePreferences[mode].save}
    />
  );
}
