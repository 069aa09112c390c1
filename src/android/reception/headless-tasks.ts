import { isHex, isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { inspectNativeIdentity } from '@/core/crypto/profile/native-profile';
import { loadLanguagePreference } from '@/core/i18n/language-preference';
import { androidRuntime } from '@/native/android-runtime';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import { backgroundTasks } from '@/platform/background-tasks';
import { periodicWork } from '@/platform/periodic-work';
import { randomBytes } from '@/platform/random';
import { createCancelledWork, ordinaryWorkId } from './cancelled-work';
import { receiveFallback } from './fallback-task';
import { freshPushDrain, LONGEST_CALL_MS } from './push-drain';
import { LONGEST_PUSH_MS, validAndroidPushWake } from './push-wake';
import type { ReceptionOwners } from './reception-owners';
import { RECEPTION_PHASES, type ReceptionScope, receptionWork } from './reception-work';

// The phone must not stay awake for work that hangs: a push is worth a minute, planned work its scope's 8 seconds.
const LONGEST_PUSH_TASK_MS = 70_000;
const LONGEST_PLANNED_TASK_MS = 15_000;

let isRegistered = false;

/** Call it before the interface is registered: the phone's service may have started the process for one of these. */
export function registerNativeReceptionTask(owners: ReceptionOwners): void {
  if (isRegistered) return;
  isRegistered = true;
  // Where nothing is drawn nobody else does, and notices speak it.
  void loadLanguagePreference();
  const cancelled = createCancelledWork();
  const running = new Map<string, ReceptionScope>();
  try {
    androidRuntime().addListener('receptionCancelled', ({ workId }) => {
      if (!ordinaryWorkId(workId)) return;
      cancelled.add(workId);
      running.get(workId)?.cancel();
    });
  } catch {
    // Planned work then runs until its time is over.
  }
  periodicWork.define(LONGEST_PUSH_TASK_MS, () => receivePeriodically(owners));
  backgroundTasks.register('RivuReceptionFallback', LONGEST_PUSH_TASK_MS, input => receiveFallback(input, owners));
  backgroundTasks.register('RivuPushReception', LONGEST_PUSH_TASK_MS, input => receivePush(input, owners));
  backgroundTasks.register('RivuReception', LONGEST_PLANNED_TASK_MS, input =>
    receivePlanned(input, cancelled, running),
  );
}

/** What a phone without the app's own service does now and then: it receives as if a push had come. */
async function receivePeriodically(owners: ReceptionOwners): Promise<void> {
  const [session, workId] = [hex(randomBytes(16)), hex(randomBytes(16))];
  await receiveFallback({ kind: 'group', session, workId, expiresAt: Date.now() + LONGEST_PUSH_MS }, owners);
  await owners.showBadge();
}

async function receivePlanned(
  input: unknown,
  cancelled: ReturnType<typeof createCancelledWork>,
  running: Map<string, ReceptionScope>,
): Promise<void> {
  nativeReceptionTrace('js-headless-start');
  const scope = receptionWork.runPhasesScope(RECEPTION_PHASES);
  const workId = isRecord(input) && typeof input.workId === 'string' ? input.workId : undefined;
  if (workId !== undefined) {
    if (cancelled.has(workId)) scope.cancel();
    running.set(workId, scope);
  }
  await scope.done;
  if (workId !== undefined && running.get(workId) === scope) running.delete(workId);
  nativeReceptionTrace('js-headless-done');
  if (workId !== undefined)
    await androidRuntime()
      .completeReceptionWork?.(workId)
      ?.catch(() => {});
}

async function receivePush(input: unknown, owners: ReceptionOwners): Promise<void> {
  if (!validAndroidPushWake(input)) return;
  const { kind, session, expiresAt, workId } = input;
  const callDeadline = Math.min(expiresAt, Date.now() + LONGEST_CALL_MS);
  const isExpired = () => Date.now() >= expiresAt;
  nativeReceptionTrace('push-js-start');
  try {
    if (isExpired()) return;
    const messenger = await owners.restoreMessenger();
    if (!messenger) return;
    const isCurrent = () => messenger.isCurrent() && !messenger.hub.closed;
    if (!isCurrent()) return;
    if (kind === 'call') nativeReceptionTrace('push-restore-done');
    const { groups } = owners;
    const isForGroups = kind === 'group' || (kind === 'message' && (await hasSecureGroups(groups, isCurrent)));
    if (!isCurrent()) return;
    if (groups && isForGroups && !isExpired()) {
      await groups.restore();
      if (!isCurrent()) return;
    }
    if (!isExpired()) await freshPushDrain(expiresAt, kind, callDeadline, isCurrent);
  } catch (error) {
    if (kind === 'call') nativeReceptionTrace('push-call-failed');
    throw error;
  } finally {
    nativeReceptionTrace('push-js-done');
    await androidRuntime().completePushWork?.(isHex(workId, 32) ? workId : session);
  }
}

/** Messages of a secured group come with the same push as personal ones. */
async function hasSecureGroups(groups: ReceptionOwners['groups'], isCurrent: () => boolean): Promise<boolean> {
  if (!groups) return false;
  try {
    const identity = await inspectNativeIdentity();
    return identity !== null && isCurrent() && (await groups.haveSecureChats(identity.publicKey));
  } catch {
    return false;
  }
}
