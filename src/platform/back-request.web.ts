import { isRecord } from '@/basics/record-checks';

type Taker = { goBack: () => void; window: number };
const takers: Taker[] = [];

/** A browser tells of "back" only when that leads to another entry of this page: these are numbered from 1. */
const entry = () => (isRecord(history.state) ? Number(history.state.rivuEntry) || 0 : 0);
let last = entry();
// So an entry without a number is a new one: somebody has put a link to the app into the address of the open page.
if (history.state === null) history.replaceState({ rivuEntry: 0 }, '');

function addEntries(): void {
  while (last < takers.length) history.pushState({ rivuEntry: ++last }, '');
}

addEventListener('popstate', () => {
  const isLink = history.state === null;
  if (isLink) history.replaceState({ rivuEntry: last + 1 }, '');
  const isBack = entry() < last;
  last = entry();
  // What is open gives way to a link as it does to "back".
  if (!isBack && !isLink) return;
  const taker = takers.at(-1);
  if (taker) taker.goBack();
  // An entry whose taker has gone stays: to take it away would break off a reload that has begun.
  else if (isBack) history.go(-last - 1);
  // Whoever could not go back needs another one, and shows it by still being there.
  setTimeout(addEntries);
});

export function takeBackRequest(goBack: () => void, window = 0): () => void {
  const taker = { goBack, window };
  const place = takers.findIndex(other => other.window > window);
  takers.splice(place < 0 ? takers.length : place, 0, taker);
  addEntries();
  return () => void takers.splice(takers.indexOf(taker), 1);
}
