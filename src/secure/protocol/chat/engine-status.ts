/*
 * Waits until the bridge is ready before it asks for the owner's status.
 */
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { readySecureMessaging, secureMessaging } from '../engine/bridge';

export async function readEngineStatus(owner: string): Promise<SecureMessagingStatus | null> {
  await readySecureMessaging();
  return secureMessaging.status(owner);
}
