/*
 * Chooses which page of an event is on screen. The state here holds only what the user asked for,
 * selected, put aside or unfolded; the page is worked out again from the event at each render, so
 * a change in the thread can overrule a request. The pages move on through `go` and `toggle`, and
 * the back handler undoes one such step at a time.
 */
import { useState } from 'react';
import type { ExperimentStep } from '@/model/activities/experiment/threads';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { useActivityBack } from '../../frame/activity-host';
import type { RoleScene } from '../../frame/looks/activity-look';
import { Board, CompleteBoard } from './board';
import type { EventView, Unfolded } from './board-page';
import { Contest } from './contest';
import { EventForm } from './event-form';
import { ExampleTasks } from './example-tasks';
import { OwnTask } from './own-task';
import { StoppedEvent } from './stopped-event';
import { stepId } from './tasks';

const folded: Unfolded = { members: false, add: false, comment: false };

type RolesPanelProps = Pick<EventView, 'event' | 'close' | 'discuss'>;

/** An event with its tasks, or a new one: shows the page that it is at, unless the user has gone to another one. */
export function RolesPanel({ event, close, discuss }: RolesPanelProps) {
  const [asked, setAsked] = useState<RoleScene>();
  // An id and not the step itself, so that each render finds the task in its current state, with
  // its current claims.
  const [selected, setSelected] = useState('');
  /** The contest that the user has put aside. */
  const [dismissed, setDismissed] = useState('');
  const [unfolded, setUnfolded] = useState(folded);

  const { thread, own } = event;
  const steps = thread?.steps ?? [];
  const step = steps.find(each => stepId(each) === selected);
  const contests = steps.filter(({ conflict }) => conflict);
  // A contest that involves the user comes before the others.
  const contest = contests.find(({ claims }) => claims.includes(own)) ?? contests[0];
  // A contest opened from its row shows even if it was put aside. One that comes up by itself
  // stays away while its signature is unchanged: "x:a,b" put aside returns as "x:a,b,c" when c
  // claims too.
  const contested =
    asked === 'conflict' && step?.conflict ? step : contest && signature(contest) !== dismissed ? contest : undefined;
  const isStopped = event.isMissing || event.isStopped;
  // Checked against the claims each time, so the page goes away as soon as the user no longer
  // holds the task.
  const isOwnTask = (asked === 'mine' || asked === 'release') && !!step?.claims.includes(own);

  const go = (scene?: RoleScene, next?: ExperimentStep) => {
    if (next) setSelected(stepId(next));
    // Leaving a contest puts it aside. From the user's own task nothing is put aside, because that
    // page covered the contest.
    if (contested && !isOwnTask && contest) setDismissed(signature(contest));
    setAsked(scene);
  };
  const back = useSteadyHandler(() => {
    // True means the press was dealt with here. While busy it is swallowed, so the page stays
    // until the action is over.
    if (event.isBusy) return true;
    if (!event.isFree || isStopped) return false;
    if (isOwnTask) go(asked === 'release' ? 'mine' : undefined);
    else if (contested || (!thread && asked === 'example')) go();
    else if (Object.values(unfolded).some(Boolean)) setUnfolded(folded);
    else if (!thread && event.isWritten) askToDiscard(close);
    else return false;
    return true;
  });
  useActivityBack(back);

  const toggle = (part: keyof Unfolded) => setUnfolded(known => ({ ...known, [part]: !known[part] }));
  const view = { event, unfolded, toggle, go, close, discuss };
  // The order matters: a stopped event hides everything else, and the user's own task goes before
  // a contest elsewhere.
  if (isStopped) return <StoppedEvent {...view} />;
  if (!thread) return asked === 'example' ? <ExampleTasks {...view} /> : <EventForm {...view} />;
  if (isOwnTask && step) return <OwnTask {...view} step={step} isReleasing={asked === 'release'} />;
  if (contested) return <Contest {...view} step={contested} />;
  return thread.resolved ? <CompleteBoard {...view} /> : <Board {...view} />;
}

/** Another one as soon as somebody else joins in. */
const signature = (step: ExperimentStep) => `${stepId(step)}:${step.claims.join()}`;
