import { setNativeCallActivityVisible } from '@/android/reception/reception-state';
import { androidRuntime } from '@/native/android-runtime';

/** Whether the phone's own call screen shows, or else the app. */
export async function isCallVisible(end: AbortSignal): Promise<boolean | undefined> {
  const runtime = androidRuntime();
  const { callScreen = false, appForeground } = await (runtime.callVisibility ?? runtime.notificationStatus)();
  if (!end.aborted) setNativeCallActivityVisible(callScreen);
  return callScreen || appForeground;
}
