import type { ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { TogetherRecipientsPanel } from '../recipients/recipients-panel';
import type { TogetherSource } from '../recipients/sources';

export type RolesLobbyProps = {
  choices: readonly TogetherSource[];
  selectedIds: readonly string[];
  onSelect: (ids: string[]) => void;
  onOpen: () => void;
  /** A tool is open, or about to. */
  busy: boolean;
  error: string;
  canOpen: boolean;
  /** What was done so far. */
  history: ReactNode;
};

/** Where people choose with whom they plan a surprise, or open an earlier one. */
export function RolesLobby({ selectedIds, onSelect, history, ...lobby }: RolesLobbyProps) {
  useLanguage();
  return (
    <TogetherRecipientsPanel
      {...lobby}
      title={t('Сговорились')}
      selected={selectedIds}
      onChange={onSelect}
      maxSelected={11}
    >
      {history}
    </TogetherRecipientsPanel>
  );
}
