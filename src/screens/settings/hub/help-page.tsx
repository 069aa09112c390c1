import type { ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import { Row, RowGroup } from './settings-row';
import { SupportButton } from './support-button';

let helpTopics = (): ReactNode => null;
let controlsGuide = (): ReactNode => null;
let installGuide = (): ReactNode => null;

/**
 * `topics` gives what people can read about the app, `guide` what its buttons and gestures do, `install` how a browser's app
 * gets its icon.
 */
export function provideHelp(topics: () => ReactNode, guide: () => ReactNode, install: () => ReactNode): void {
  helpTopics = topics;
  controlsGuide = guide;
  installGuide = install;
}

export function HelpPage({ onGuide }: { onGuide: () => void }) {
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
      {helpTopics()}
    </>
  );
}

export const GuidePage = () => controlsGuide();
export const InstallPage = () => installGuide();
