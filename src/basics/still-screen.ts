const REST_MS = 100;

let passedAt = Number.NEGATIVE_INFINITY;

/** To be called while what is on screen passes too fast to be looked at. */
export function screenPasses(): void {
  passedAt = performance.now();
}

/** Waits until the screen can be looked at: mostly it can. For work that would make it stumble. */
export async function stillScreen(): Promise<void> {
  for (;;) {
    const left = passedAt + REST_MS - performance.now();
    if (left <= 0) return;
    await new Promise(resolve => setTimeout(resolve, left));
  }
}
