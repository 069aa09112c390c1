import { createSingleFlight } from '@/basics/single-flight';
import { type AndroidAction, androidRuntime } from '@/native/android-runtime';

const MOST = 32;

let pending: readonly AndroidAction[] = [];
let generation = 0;
const drains = createSingleFlight<void>();

/** Fetches what was done on notices and call screens. The newest 32 actions wait here until somebody has dealt with them. */
export function drainAndroidActions(): Promise<void> {
  return drains('drain', async () => {
    const begun = generation;
    for (let count = 0; count < MOST; count++) {
      const action = await androidRuntime().consumeAction();
      if (!action || generation !== begun) return;
      if (!pending.some(({ id }) => id === action.id)) pending = [...pending, action].slice(-MOST);
    }
  });
}

/** Taps on notices for "open"; for anything else what concerns calls. */
export function pendingAndroidActions(kind: 'open' | 'call'): AndroidAction[] {
  return pending.filter(action => (action.kind === 'open') === (kind === 'open'));
}

export function acknowledgeAndroidAction(id: string): void {
  pending = pending.filter(action => action.id !== id);
}

export function clearAndroidActions(): void {
  pending = [];
  generation++;
}
