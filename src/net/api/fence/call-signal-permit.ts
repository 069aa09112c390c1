import { isIdentifier, isTextWithin } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { openOwnShare, type SealedBox } from '@/core/crypto/sealed-packets';
import { isStrictRtcPacket } from './call-signal';

/** Stands for exactly one sealed call signal. Known by identity: a copy is worth nothing. */
export type RtcWritePermit = { readonly [member: string]: never };

type PermittedSignal = { owner: string; peer: string; id: string; nonce: string; ciphertext: string };

const LONGEST_SIGNAL = 140_000;
const permitted = new WeakMap<RtcWritePermit, PermittedSignal>();

/** Calls go on between people whose chat is secure, so a signal leaves by its own permit: after a look inside that it is one. */
export function authorizeLegacyRtc(identity: Identity, peer: string, box: SealedBox): RtcWritePermit {
  if (!isTextWithin(box.ciphertext, 0, LONGEST_SIGNAL)) throw invalidPermit();
  const packet = openOwnShare(box, identity, peer);
  if (!isStrictRtcPacket(packet)) throw invalidPermit();
  const permit: RtcWritePermit = Object.freeze({});
  const { nonce, ciphertext } = box;
  permitted.set(permit, { owner: identity.publicKey, peer, id: packet.id, nonce, ciphertext });
  return permit;
}

/** Fails unless the permit was issued for this very packet. */
export async function assertLegacyRtcWrite(
  owner: string,
  permit: RtcWritePermit,
  peer: unknown,
  id: unknown,
  box: { nonce: unknown; ciphertext: unknown },
): Promise<void> {
  if (!isIdentifier(owner, 64)) throw new Error('INVALID_LEGACY_OWNER');
  const signal = permitted.get(permit);
  if (
    signal?.owner !== owner ||
    signal.peer !== peer ||
    signal.id !== id ||
    signal.nonce !== box.nonce ||
    signal.ciphertext !== box.ciphertext
  ) {
    throw invalidPermit();
  }
}

function invalidPermit(): Error {
  return new Error('INVALID_RTC_PERMIT');
}
