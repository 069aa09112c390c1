/*
 * Shows the challenge window and picks the page inside it. One session holds the open page, the
 * thread and the running work, and is handed down to whichever page is drawn. Pages fall into two
 * tables, by whether they need an existing thread, and the choice between the tables is made anew
 * on each draw.
 */
import type { ComponentType } from 'react';
import { ActivityWindow } from '../frame/activity-screen';
import { GroupsPage, SelectPage } from './panel/carry-pages';
import { DetailsPage } from './panel/details-page';
import { FinishPage } from './panel/finish-page';
import { ListPage } from './panel/list-page';
import { OrderPage } from './panel/order-page';
import { RetryPage } from './panel/retry-page';
import type { SessionProps, ThreadProps } from './panel/session-page';
import { ConfigPage, RulePage } from './panel/setup-pages';
import { SourcePage } from './panel/source-page';
import { StepPage, TransferPage } from './panel/step-pages';
import { ThreadPage } from './panel/thread-page';
import { ViewerPage } from './panel/viewer-page';
import { useResumedChallenge } from './session/new-challenge';
import { type ChallengePanelProps, useChallengeSession } from './session/use-challenge-session';
import type { ChallengePageName } from './session/use-pages';

/**
 * With satisfies the exact keys survive, and the table below must cover the names left over: a
 * page name added to neither table fails to compile. Components are given no page name as a prop,
 * so one that serves two names, as StepPage does, can tell them apart only through the session.
 */
const pages = {
  list: ListPage,
  config: ConfigPage,
  rule: RulePage,
  order: OrderPage,
  first: StepPage,
  source: SourcePage,
  preview: StepPage,
  retry: RetryPage,
  transfer: TransferPage,
} satisfies { [page in ChallengePageName]?: ComponentType<SessionProps> };

/** These show a challenge that stands in the chat. */
const threadPages = {
  thread: ThreadPage,
  details: DetailsPage,
  viewer: ViewerPage,
  example: ViewerPage,
  finish: FinishPage,
  select: SelectPage,
  groups: GroupsPage,
} satisfies { [page in Exclude<ChallengePageName, keyof typeof pages>]: ComponentType<ThreadProps> };

/** The challenges of a group, in a window of their own. */
export function ChallengePanel(props: ChallengePanelProps) {
  const session = useChallengeSession(props);
  // Works on the session made just above, so it has to follow it. The root is undefined when a new
  // challenge is asked for.
  useResumedChallenge(session, props.initialRoot);
  const { page, work, back } = session;
  return (
    <ActivityWindow service="challenge" mediaViewer={isViewer(page)} busy={work.isBusy} onBack={back}>
      <ChallengePageOf session={session} />
    </ActivityWindow>
  );
}

/**
 * Both names lead to the same component in the table above, and the window is told about them
 * through mediaViewer.
 */
export const isViewer = (page: ChallengePageName) => page === 'viewer' || page === 'example';

/** The page that is open. */
export function ChallengePageOf({ session }: SessionProps) {
  const { page, thread } = session;
  // Tested before the thread, because these pages also work while no challenge exists yet.
  if (page in pages) return <SessionView page={page as keyof typeof pages} session={session} />;
  // A thread page without its thread falls back to the list: 'details' shows the list until the
  // session has a thread.
  if (!thread) return <ListPage session={session} />;
  return <ThreadView page={page as keyof typeof threadPages} session={session} thread={thread} />;
}

function ThreadView({ page, ...props }: ThreadProps & { page: keyof typeof threadPages }) {
  // Held in a capitalised constant, since JSX can't take an indexed lookup as a tag.
  const Page = threadPages[page];
  return <Page {...props} />;
}

function SessionView({ page, ...props }: SessionProps & { page: keyof typeof pages }) {
  const Page = pages[page];
  return <Page {...props} />;
}
