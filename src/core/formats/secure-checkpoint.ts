/*
 * Checks an unknown value member by member and throws the same error whichever check fails, so a
 * caller gets a whole checkpoint or none.
 */
import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';

/** The audience pinned for one outgoing secure message or file. */
export type SecureCheckpoint = { room: string; device: string; epoch: number; policyDigest: string };

export function parseSecureChatCheckpoint(value: unknown): SecureCheckpoint {
  if (
    !isExactRecord(value, ['room', 'device', 'epoch', 'policyDigest']) ||
    !isHex(value.room, 64) ||
    !isHex(value.device, 32) ||
    !isIntegerWithin(value.epoch, 1) ||
    !isHex(value.policyDigest, 64)
  ) {
    throw new Error('Повреждён проверенный состав получателей.');
  }
  // Copies the checked members, so later changes to the input don't reach the result.
  return { room: value.room, device: value.device, epoch: value.epoch, policyDigest: value.policyDigest };
}
