import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminChoices } from '../form/fields';
import type { AdminSection } from '../sections';
import type { AdminModels } from './models';
import { RegionPanel } from './region-panel';

type SectionListProps = {
  sections: readonly AdminSection[];
  models: AdminModels;
  onOpen: (section: AdminSection) => void;
  onClose: () => void;
  onError: (text: string) => void;
};

/** The panel's first page: what can be done on this server, and where the other one is. */
export function SectionList({ sections, models, onOpen, onClose, onError }: SectionListProps) {
  const { current, panels } = models;
  const [region, setRegion] = useState(current);
  const isMinimal = current === 'eea';
  return (
    <>
      <Button secondary onPress={onClose}>
        {t('Вернуться в приложение')}
      </Button>
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Администрирование')}
      </SectionText>
      <AdminChoices
        label="Серверы администрирования"
        value={region}
        options={[
          ['ru', 'Российский сервер'],
          ['eea', 'Зарубежный сервер · ЕЭЗ'],
        ]}
        onChange={setRegion}
      />
      {region === current ? (
        sections.map(section => (
          <Button key={section.kind} secondary onPress={() => onOpen(section)}>
            {t((isMinimal && section.minimalTitle) || section.title)}
          </Button>
        ))
      ) : (
        <RegionPanel panel={panels.find(panel => panel.region === region)} onError={onError} />
      )}
    </>
  );
}
