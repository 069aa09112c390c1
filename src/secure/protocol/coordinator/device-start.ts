/*
 * Gives a profile an engine instance and a device when it lacks them, then registers the device's
 * card with the relay and stocks key packages there.
 */
import { isHex, isTime } from '@/basics/record-checks';
import type { SecureDeviceCard } from '@/native/secure-engine/records';
import type { CoordinatorCore } from './core';
import { demand } from './error';
import { registerDevice, replenishLocked } from './key-packages';

/** Makes the profile's device when it has none, and lets others find it. */
export async function startDevice(
  core: CoordinatorCore,
  accountId: string,
  createdAt: number,
): Promise<SecureDeviceCard> {
  demand(isHex(accountId, 32) && isTime(createdAt), 'SECURE_INVALID_ACCOUNT');
  const status = (await core.status()) ?? (await core.store.beginInstance(core.owner));
  // A status without an instance stops here, before `execute` would refuse it with another code.
  demand(!!status.instance, 'SECURE_RECOVERY_VERIFICATION_REQUIRED');
  // A ready profile keeps its device.
  if (!status.ready) await core.execute({ op: 'new_device', account: core.owner });
  const card = await registerDevice(core, accountId, createdAt);
  await replenishLocked(core, accountId);
  return card;
}
