import type { ReactNode } from 'react';
import { TogetherRecipientsPanel } from '../recipients/recipients-panel';
import type { TogetherSource } from '../recipients/sources';

export type PhotoPointLobbyProps = {
  title: string;
  choices: readonly TogetherSource[];
  /** Their ids. */
  selected: readonly string[];
  onChange: (ids: string[]) => void;
  disabled: boolean;
  /** A room for those who were chosen is being made. */
  pending: boolean;
  error: string;
  canNext: boolean;
  onNext: () => void;
  children?: ReactNode;
};

/** Where people choose who sees a photo. */
export function PhotoPointLobby({ canNext, onNext, disabled, pending: _, ...lobby }: PhotoPointLobbyProps) {
  return <TogetherRecipientsPanel {...lobby} maxSelected={99} canOpen={canNext} busy={disabled} onOpen={onNext} />;
}
