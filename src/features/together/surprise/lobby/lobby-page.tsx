/*
 * Holds what the pages of the lobby share: the props they get, two ways to read the selection, the
 * frame with heading and error, and the button that leads on.
 */
import type { ComponentProps, ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import type { TogetherSource } from '../../recipients/sources';
import { RolesButton } from '../look/button';
import { RolesLabel } from '../look/cards';
import { RolesHeading } from '../look/heading';
import { RolesPage } from '../look/page';
import type { LobbyScene, RolesLobbyProps } from './lobby';

/**
 * The lobby passes its own `onOpen` here, which may lead to the review instead of opening, so a
 * page can't count on an event having begun after calling it.
 */
export type LobbyView = RolesLobbyProps & { go: (scene: LobbyScene) => void };

/**
 * Only an undefined summary means a single person; an empty object already makes it a group.
 */
export const isGroup = ({ chat }: TogetherSource): boolean => chat.summary !== undefined;

/**
 * The result has the order of `choices`, not that in which things were chosen. Ids without a
 * choice drop out, so it can be shorter than `selectedIds`.
 */
export const chosenOf = ({ choices, selectedIds }: RolesLobbyProps): TogetherSource[] =>
  choices.filter(({ id }) => selectedIds.includes(id));

type LobbyPageProps = ComponentProps<typeof RolesHeading> & { error: string; footer?: ReactNode; children: ReactNode };

/** A page of the lobby: its heading first, and last what went wrong. */
export function LobbyPage({ error, footer, children, ...heading }: LobbyPageProps) {
  // The scene also gives the page its id, such as `roles-review`, by which the test finds it.
  return (
    <RolesPage id={`roles-${heading.scene}`} scene={heading.scene} footer={footer}>
      <RolesHeading {...heading} />
      {children}
      {error !== '' && (
        <RolesLabel outside accessibilityRole="alert">
          {t(error)}
        </RolesLabel>
      )}
    </RolesPage>
  );
}

type NextButtonProps = LobbyView & { to: LobbyScene; isFirst?: boolean };

/**
 * It stays disabled until the selection can be opened, so the review isn't reached through it with
 * nothing valid chosen.
 */
export function NextButton({ canOpen, busy, go, to, isFirst }: NextButtonProps) {
  return (
    <RolesButton
      kind="next"
      isFirst={isFirst}
      id="roles-next"
      label={t('Дальше')}
      disabled={!canOpen || busy}
      onPress={() => go(to)}
    />
  );
}
