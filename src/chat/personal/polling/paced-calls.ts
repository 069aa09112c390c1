/** Gives a function that calls `run` at once, and after that at most once in `pause` milliseconds, however often it is called. */
export function pacedCalls(run: () => void, pause: number): () => void {
  let last = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const call = () => {
    timer = undefined;
    last = performance.now();
    run();
  };
  return () => {
    if (timer !== undefined) return;
    const rest = last + pause - performance.now();
    if (rest <= 0) call();
    else timer = setTimeout(call, rest);
  };
}
