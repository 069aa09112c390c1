import { isRecord } from '@/basics/record-checks';

/** A browser only ever tells that its history has moved, so each taker has an entry there that "back" can leave. */
const takers: (() => void)[] = [];
let isMoving = false;

const entries = () => (isRecord(history.state) ? Number(history.state.rivuSteps) || 0 : 0);

/** Gives the history as many entries as there are takers. */
function match(): void {
  if (isMoving) return;
  const surplus = entries() - takers.length;
  if (surplus > 0) {
    isMoving = true;
    history.go(-surplus);
  }
  for (let rivuSteps = entries() + 1; rivuSteps <= takers.length; rivuSteps++) history.pushState({ rivuSteps }, '');
}

// One that goes as another comes leaves the history as it is. And who was asked to go back gets the time to do it.
const matchSoon = () => setTimeout(match);

addEventListener('popstate', () => {
  if (isMoving) isMoving = false;
  else for (const goBack of takers.slice(entries()).reverse()) goBack();
  matchSoon();
});

// A page that was loaded anew has the entries of the one before.
matchSoon();

export function takeBackRequest(goBack: () => void): () => void {
  const taker = () => goBack();
  takers.push(taker);
  matchSoon();
  return () => {
    takers.splice(takers.indexOf(taker), 1);
    matchSoon();
  };
}
