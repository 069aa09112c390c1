import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { RandomSource } from '@/platform/random';
import type { GroupWire } from './group-wire';

const BEGINNING = '{"boxes":';

/**
 * A wire as it waits on the device. Its payload and capsules are sealed already, which is nearly all of it in a large group:
 * only the rest is sealed once more.
 */
export function storedWire(wire: GroupWire, identity: Identity, random: RandomSource): string {
  const { payload, deliveries } = wire;
  // They keep their places: whether two wires are the same shows in their words.
  const rest = encryptLocal({ ...wire, payload: 0, deliveries: 0 }, identity, random);
  return `${BEGINNING}${JSON.stringify({ payload, deliveries })},"rest":${rest}}`;
}

/** Whether a text comes from `storedWire`. Earlier versions, and backups, have the whole wire sealed. */
export function isStoredWire(text: string): boolean {
  return text.startsWith(BEGINNING);
}

/** The wire of a stored text of either form. Its shape is the caller's to check. */
export function openStoredWire(text: string, identity: Identity): unknown {
  if (!isStoredWire(text)) return decryptLocal(text, identity);
  const { boxes, rest } = JSON.parse(text);
  return { ...(decryptLocal(JSON.stringify(rest), identity) as object), ...boxes };
}
