import { isRecord } from '@/basics/record-checks';

type Taker = { goBack: () => void; window: number };
const takers: Taker[] = [];

/**
 * A browser tells of "back" only when that leads to another entry of this page: these are numbered from 1. While something is
 * open the page stands at the last one. There are two, as a quick hand presses "back" again before the page has returned there.
 */
const ENTRIES = 2;
const entry = () => (isRecord(history.state) ? Number(history.state.rivuEntry) || 0 : 0);
/** Where the page stands, or is on its way to. */
let place = entry();
let last = place;
// So an entry without a number is a new one: somebody has put a link to the app into the address of the open page.
if (history.state === null) history.replaceState({ rivuEntry: 0 }, '');

/** On its way by itself. Going elsewhere meanwhile, it would take its own arrival for "back". */
let isMoving = false;

function goTo(next: number): void {
  // Without a way to go, the browser would load the page anew.
  if (next === place) return;
  history.go(next - place);
  place = next;
  isMoving = true;
}

/**
 * The last entry is still there after "back". Were another one added, with no touch since, Chromium's next "back" would pass over
 * all of this page's.
 */
function goToLast(): void {
  if (!isMoving) goTo(last);
  if (isMoving) return;
  while (last < ENTRIES) history.pushState({ rivuEntry: ++last }, '');
  place = last;
}

addEventListener('popstate', () => {
  const isLink = history.state === null;
  if (isLink) {
    last = place + 1;
    history.replaceState({ rivuEntry: last }, '');
  }
  const isBack = entry() < place;
  place = entry();
  isMoving = false;
  const taker = takers.at(-1);
  // What is open gives way to a link as it does to "back".
  if (!isBack && !isLink) {
    if (taker) goToLast();
    return;
  }
  if (!taker) {
    // Entries stay when what is open closes by itself: to leave them then would break off a reload that has begun. Where there
    // is nothing before them, as in an installed app, the next "back" closes the window.
    if (isBack) history.length > last + 1 ? history.go(-place - 1) : goTo(0);
    return;
  }
  taker.goBack();
  setTimeout(() => {
    // Whoever is still there could not go back, or has more pages.
    if (takers.length > 0) goToLast();
    else if (isBack) goTo(0);
  });
});

export function takeBackRequest(goBack: () => void, window = 0): () => void {
  const taker = { goBack, window };
  const above = takers.findIndex(other => other.window > window);
  takers.splice(above < 0 ? takers.length : above, 0, taker);
  goToLast();
  return () => void takers.splice(takers.indexOf(taker), 1);
}
