import type { ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Row, RowGroup } from './settings-row';
import { SupportButton } from './support-button';

/** What people can read about the app, and a guide to its controls. */
type Help = { topics: () => ReactNode; guide: () => ReactNode };

let help: Help | undefined;

export function provideHelp(pages: Help): void {
  help = pages;
}

export function HelpPage({ onGuide }: { onGuide: () => void }) {
  useLanguage();
  return (
    <>
      <RowGroup>
        <Row
          title={t('Управление в Rivu')}
          detail={t('Наглядный гид по кнопкам и жестам')}
          icon="eye"
          onPress={onGuide}
        />
      </RowGroup>
      <SupportButton />
      {help?.topics()}
    </>
  );
}

export const GuidePage = () => help?.guide();
