import { isHex } from '@/basics/record-checks';
import { androidRuntime } from '@/native/android-runtime';
import { beginAndroidReceptionWork } from './background-sync';
import { freshPushDrain } from './push-drain';
import { validAndroidPushWake } from './push-wake';
import type { ReceptionOwners } from './reception-owners';
import { setAndroidReception } from './reception-state';

/** Receives for a push that the phone's service couldn't deal with by itself, and tells it whether that succeeded. */
export async function receiveFallback(input: unknown, owners: ReceptionOwners): Promise<void> {
  if (!validAndroidPushWake(input) || !isHex(input.workId, 32)) return;
  const { kind, session, expiresAt, workId } = input;
  const runtime = androidRuntime();
  const release = beginAndroidReceptionWork(workId);
  let isOnline = false;
  let isCurrent = () => false;
  const isInTime = () => Date.now() < expiresAt;
  const isAllowed = async () => isInTime() && (await runtime.receptionWorkAllowed?.(workId)) === true && isInTime();
  const isPermitted = async () => isCurrent() && (await isAllowed()) && isCurrent();

  const receive = async () => {
    if (!(await isAllowed())) return;
    const messenger = await owners.restoreMessenger(workId);
    if (!messenger) return;
    isCurrent = () => messenger.isCurrent() && !messenger.hub.closed;
    if (!(await isPermitted())) return;
    const groups = kind === 'group' ? owners.groups : undefined;
    if (groups) {
      await groups.restore(workId);
      if (!(await isPermitted())) return;
    }
    await freshPushDrain(expiresAt, kind, undefined, isCurrent);
    if (!(await isPermitted())) return;
    isOnline = messenger.hub.server === 'online' && (!groups || groups.areOnline());
    if (kind !== 'call' || !isOnline || (await runtime.signalReceptionAllowed?.()) === true) return;
    if (await isPermitted()) await owners.previewCall(workId, session, expiresAt, isPermitted);
  };

  try {
    await receive();
  } finally {
    // Asked anew: the work may have been withdrawn in the meantime.
    const hasSucceeded = isOnline && (await isAllowed().catch(() => false)) && isCurrent();
    release();
    await runtime.completeReceptionWorkFallback?.(workId, hasSucceeded);
    setAndroidReception((await runtime.notificationStatus()).running === true);
  }
}
