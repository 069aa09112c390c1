import { type ReactNode, useState } from 'react';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useActivityBack, useActivityUpdates } from '../../frame/activity-host';
import type { TogetherSource } from '../../recipients/sources';
import { ChooseAudience } from './audience';
import { EventsPage, ReviewPage } from './events';
import { ChoosePeople } from './people';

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

export type LobbyScene = 'audience' | 'people' | 'review' | 'events';

const pages = { audience: ChooseAudience, people: ChoosePeople, review: ReviewPage, events: EventsPage };

/** Where people choose with whom they plan a surprise, or open an earlier one. Nothing begins before they saw who will get it. */
export function RolesLobby(props: RolesLobbyProps) {
  const { selectedIds, onSelect, onOpen, busy } = props;
  const [scene, setScene] = useState<LobbyScene>('audience');
  /** For whom the user has seen the list. */
  const [reviewed, setReviewed] = useState('');
  const [reviewedFrom, setReviewedFrom] = useState<LobbyScene>('audience');
  /** What was chosen before the user went to choose people. */
  const [earlier, setEarlier] = useState<readonly string[]>();
  const audience = [...selectedIds].sort().join('|');

  const go = (next: LobbyScene) => {
    if (scene === 'audience' && next === 'people') setEarlier(selectedIds);
    if (next === 'review') setReviewedFrom(scene);
    if (scene === 'review' && next === 'events') {
      setReviewed(audience);
      setEarlier(undefined);
    }
    setScene(next);
  };
  const back = useSteadyHandler(() => {
    if (busy) return true;
    if (scene === 'audience') return false;
    if (scene === 'people' && earlier) {
      onSelect([...earlier]);
      setEarlier(undefined);
    }
    setScene(scene === 'review' ? reviewedFrom : 'audience');
    return true;
  });
  useActivityBack(back);
  useActivityUpdates(useSteadyHandler(() => go('events')));
  const Page = pages[scene];
  return <Page {...props} go={go} onOpen={() => (reviewed === audience ? onOpen() : go('review'))} />;
}
