const takers: (() => void)[] = [];

export function takeBackRequest(goBack: () => void): () => void {
  const taker = () => goBack();
  takers.push(taker);
  return () => void takers.splice(takers.indexOf(taker), 1);
}

/** Presses "back" on a test's phone; false when that leaves the app. */
export function pressBack(): boolean {
  takers.at(-1)?.();
  return takers.length > 0;
}
