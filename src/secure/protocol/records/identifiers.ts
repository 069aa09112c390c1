import { isHex } from '@/basics/record-checks';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import { sha256 } from '@/platform/sha256';

/** Fails unless `id` names a device, an operation, a message or an entry of a queue. All zeros pass. */
export function secureId(id: unknown): asserts id is string {
  if (!isHex(id, 32)) throw new Error('INVALID_SECURE_ID');
}

/** Stands before every call of the engine. */
export function secureOwner(owner: unknown, instance?: unknown): asserts owner is string {
  if (!isHex(owner, 64) || (instance !== undefined && !isHex(instance, 32))) throw new Error('INVALID_SECURE_DEVICE');
}

export async function secureQueueHandle(
  lane: 'outbox' | 'inbox',
  key: string,
  first: string,
  second: string,
): Promise<string> {
  secureId(first);
  secureId(second);
  if ((lane !== 'outbox' && lane !== 'inbox') || !isHex(key, 64)) throw new Error('INVALID_SECURE_QUEUE');
  const text = `Rivu secure messaging v3\nqueue\n${JSON.stringify([lane, key, first, second])}`;
  return hex((await sha256(encodeUtf8(text))).subarray(0, 16));
}
