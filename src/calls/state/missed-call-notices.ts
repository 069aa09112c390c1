import { nativeBackgroundAccess } from '@/android/reception/background-access';
import { androidRuntime } from '@/native/android-runtime';
import { isUnansweredCall } from './call-log-entry';
import type { SystemCallHost } from './system-call-host';

const MOST_ANNOUNCED = 512;

/** Gives the step that has the phone tell of missed calls, of each once. Those that are in the log at the start are known. */
export function missedCallNotices({ callLog }: SystemCallHost, end: AbortSignal): () => Promise<void> {
  const runtime = androidRuntime();
  const announced = new Set(callLog.entries.filter(isUnansweredCall).map(({ id }) => id));
  return async () => {
    for (const entry of callLog.entries) {
      const { id, peer, name, video } = entry;
      if (!isUnansweredCall(entry) || announced.has(id)) continue;
      const access = await nativeBackgroundAccess();
      if (end.aborted) return;
      if (!access || !runtime.notifyMissedCall) continue;
      await runtime.notifyMissedCall({ owner: access.owner, session: id, peer, name, video });
      announced.add(id);
      if (announced.size > MOST_ANNOUNCED) announced.delete(announced.values().next().value!);
    }
  };
}
