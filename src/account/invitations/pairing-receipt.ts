/*
 * Turns a receipt into one hex text and back, under the key that the invitation link carries.
 * Opening goes from the form of the text to decryption and then to the content, and throws at the
 * first step that fails, so a caller gets a complete receipt or none.
 */
import { isRecord, isTextWithin } from '@/basics/record-checks';
import { decodeUtf8, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import { validatePublicKey } from '@/core/crypto/identity';
import { isPersonName, plainName } from '@/core/formats/plain-name';
import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';

/** Who has joined by an invitation link. The server passes it on and can't read it: the key is in the link alone. */
export type PairingReceipt = { publicKey: string; name: string; mode: 'vps-relay'; invitationId: string };

export const FOREIGN_RECEIPT = 'Ответ не соответствует этому приглашению.';
/**
 * Two digits a byte, so 24 bytes. Sealing and opening must agree on it, as nothing in the text
 * marks where the nonce ends.
 */
const NONCE_DIGITS = 48;

/** The nonce and the sealed JSON as one text in hex. */
export function sealPairing(receipt: PairingReceipt, pairingKey: string, random: RandomSource): string {
  const { publicKey, name, mode, invitationId } = receipt;
  const nonce = random(NONCE_DIGITS / 2);
  // Only these four fields travel, even if the object passed in holds more.
  const text = JSON.stringify({ publicKey, name, mode, invitationId });
  return hex(nonce) + hex(secretBox(unhex(pairingKey), nonce).encrypt(encodeUtf8(text)));
}

export function openPairing(
  text: unknown,
  pairingKey: string,
  invitationId: string,
  mode: PairingReceipt['mode'],
): PairingReceipt {
  if (!isTextWithin(text, 80, 4000) || /[^0-9a-f]/.test(text)) {
    throw new Error('Не удалось проверить ответ на приглашение.');
  }
  const receipt: unknown = JSON.parse(decodeUtf8(open(text, pairingKey)));
  // Decryption proves only that the sealer had the key. The id and the mode tie the receipt to
  // this invitation.
  if (
    !isRecord(receipt) ||
    receipt.invitationId !== invitationId ||
    receipt.mode !== mode ||
    !isPersonName(receipt.name)
  ) {
    throw new Error(FOREIGN_RECEIPT);
  }
  // The cast checks nothing: the key's first check is validatePublicKey, which may throw its own
  // error.
  return {
    publicKey: validatePublicKey(receipt.publicKey as string),
    name: plainName(receipt.name),
    mode,
    invitationId,
  };
}

function open(text: string, pairingKey: string): Uint8Array {
  const nonce = unhex(text.slice(0, NONCE_DIGITS));
  const sealed = unhex(text.slice(NONCE_DIGITS));
  try {
    return secretBox(unhex(pairingKey), nonce).decrypt(sealed);
  } catch {
    throw new Error('Ответ на приглашение не прошёл проверку подлинности.');
  }
}
