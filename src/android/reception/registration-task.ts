import { isHex, isRecord } from '@/basics/record-checks';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { androidRuntime } from '@/native/android-runtime';
import { backgroundTasks } from '@/platform/background-tasks';
import { pushRegistrationReady, refreshAndroidPushRegistration } from './background-sync';

const LONGEST_MS = 60_000;

let isRegistered = false;

/** Call it right after `registerNativeReceptionTask`. */
export function registerAndroidPushRegistrationTask(): void {
  if (isRegistered) return;
  isRegistered = true;
  backgroundTasks.register('RivuPushRegistration', LONGEST_MS, renewRegistration);
}

async function renewRegistration(input: unknown): Promise<void> {
  const workId = isRecord(input) && input.workId;
  if (!isHex(workId, 32)) return;
  const isAllowed = async () => Boolean(await androidRuntime().pushRegistrationWorkAllowed?.(workId));
  let isDone = false;
  try {
    if (!(await isAllowed())) return;
    if (!nativeProfile.ready()) await nativeProfile.initialize();
    if (!(await isAllowed())) return;
    // Without a profile there is nothing to register.
    isDone = !nativeProfile.ready() || nativeProfile.isSignedOut() || !(await nativeProfile.inspectIdentity());
    if (isDone || !(await isAllowed())) return;
    await refreshAndroidPushRegistration();
    isDone = (await isAllowed()) && pushRegistrationReady();
  } finally {
    await androidRuntime().completePushRegistrationWork?.(workId, isDone);
  }
}
