import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { TogetherRecipientsPanel } from '../recipients/recipients-panel';
import type { TogetherSource } from '../recipients/sources';

export type ChallengeLobbyProps = {
  choices: readonly TogetherSource[];
  selectedIds: readonly string[];
  onSelect: (ids: string[]) => void;
  onOpen: () => void;
  /** A tool is open, or about to. */
  busy: boolean;
  error: string;
  canOpen: boolean;
};

/** Where people choose the group that they challenge. */
export function ChallengeLobby({ selectedIds, onSelect, ...lobby }: ChallengeLobbyProps) {
  useLanguage();
  return <TogetherRecipientsPanel {...lobby} title={t('Челендж')} selected={selectedIds} onChange={onSelect} />;
}
