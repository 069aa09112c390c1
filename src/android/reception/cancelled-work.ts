const KEPT_MS = 60_000;
const MOST = 64;

/** The ids that the phone's service gives to the work it plans by itself. */
export function ordinaryWorkId(id: unknown): id is string {
  return typeof id === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(id);
}

/** Work can be cancelled before its task has started: the newest cancellations are remembered for a minute. */
export function createCancelledWork() {
  const expiries = new Map<string, number>();
  const prune = () => {
    for (const [id, expiry] of expiries) if (expiry <= Date.now()) expiries.delete(id);
    for (const id of expiries.keys()) {
      if (expiries.size <= MOST) break;
      expiries.delete(id);
    }
  };
  return {
    add(id: string): void {
      expiries.delete(id);
      expiries.set(id, Date.now() + KEPT_MS);
      prune();
    },
    has(id: string): boolean {
      prune();
      return expiries.has(id);
    },
  };
}
