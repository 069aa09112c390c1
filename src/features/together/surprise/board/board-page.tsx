import type { ComponentProps, ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import type { RoleScene } from '../../frame/looks/activity-look';
import { SAVED } from '../../shared/use-held-up';
import { RolesLabel } from '../look/cards';
import { RolesHeading } from '../look/heading';
import { RolesPage } from '../look/page';
import { type Experiment, WRONG_NUMBER } from '../use-experiment';

/** What can be unfolded on the pages of an event. */
export type Unfolded = { members: boolean; add: boolean; comment: boolean };

/** An event, and where in it the user is. */
export type EventView = {
  event: Experiment;
  unfolded: Unfolded;
  toggle: (part: keyof Unfolded) => void;
  /** Leads to a page, and to a task on it; without a page to the one that the event is at. */
  go: (scene?: RoleScene, step?: ExperimentStep) => void;
  close: () => void;
  /** Leads to the chat, to talk about it. */
  discuss: () => void;
};

type BoardPageProps = ComponentProps<typeof RolesHeading> & {
  event: Experiment;
  /** The heading stays above what scrolls. */
  isHeadingFixed?: boolean;
  footer?: ReactNode;
  children: ReactNode;
};

/** A page of an event: its heading, then what went wrong, or waits for the network. */
export function BoardPage({ event, isHeadingFixed = false, footer, children, ...heading }: BoardPageProps) {
  const head = <RolesHeading {...heading} />;
  const error = event.isPossible ? event.error : WRONG_NUMBER;
  return (
    <RolesPage
      id="experiment-panel-surprise"
      scene={heading.scene}
      header={isHeadingFixed ? head : undefined}
      footer={footer}
    >
      {!isHeadingFixed && head}
      {error !== '' && (
        <RolesLabel outside={!isHeadingFixed} accessibilityRole="alert" id="experiment-error">
          {t(error)}
        </RolesLabel>
      )}
      {error === '' && event.isHeldUp && (
        <RolesLabel small outside={!isHeadingFixed} id="experiment-held-up">
          {t(SAVED)}
        </RolesLabel>
      )}
      {children}
    </RolesPage>
  );
}
