import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { ServiceThemeChoices } from '@/ui/kit/controls/service-theme-choices';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import {
  type EnvelopeMode,
  envelopeArtwork,
  envelopeDesigns,
  envelopePreferences,
  envelopeStyles,
  useEnvelopeAppearance,
} from './envelope-styles';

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

function ModeLooks({ mode, label }: { mode: EnvelopeMode; label: string }) {
  return (
    <ServiceThemeChoices
      label={label}
      testPrefix={`envelope-theme-${mode}`}
      options={[
        { id: 'system' as const, name: t('Как в системе') },
        ...envelopeStyles[mode].map(id => ({ id, name: t(envelopeDesigns[id].name), artwork: envelopeArtwork(id) })),
      ]}
      selected={useEnvelopeAppearance(mode).choice}
      onSelect={envelopePreferences[mode].save}
    />
  );
}
