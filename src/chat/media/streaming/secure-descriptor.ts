/*
 * Builds and checks the announcement that carries a video's sealed open header into a secure chat,
 * together with the members it is for. The creating function hands its result to the parser, so
 * what is sent obeys the same rules as what is received. The sealed box is checked for its form
 * here and is not opened.
 */
import { isExactRecord, isIdentifier } from '@/basics/record-checks';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { isHeaderBox } from './records';

/** Announces a video in a secure chat. `control` is its sealed open header. */
export type SecureMediaV2OpenDescriptor = {
  v: 4;
  kind: 'secure-media-v2';
  id: string;
  room: string;
  senderDevice: string;
  epoch: number;
  policyDigest: string;
  control: SealedBox;
};

export const SECURE_MEDIA_V2_DESCRIPTOR_VERSION = 4;

const KEYS = ['v', 'kind', 'id', 'room', 'senderDevice', 'epoch', 'policyDigest', 'control'];

/** Announces a video to the members whom the checkpoint names. */
export function createSecureMediaV2OpenDescriptor(
  checkpoint: SecureCheckpoint,
  id: string,
  control: SealedBox,
): SecureMediaV2OpenDescriptor {
  // The checkpoint's `device` is named `senderDevice` in the announcement; the parser turns the
  // name back before it checks the checkpoint.
  const { device: senderDevice, ...binding } = parseSecureChatCheckpoint(checkpoint);
  const head = { v: SECURE_MEDIA_V2_DESCRIPTOR_VERSION, kind: 'secure-media-v2', id };
  // A bad id or box throws here, before anything is announced.
  return parseSecureMediaV2OpenDescriptor({ ...head, ...binding, senderDevice, control });
}

export function parseSecureMediaV2OpenDescriptor(value: unknown): SecureMediaV2OpenDescriptor {
  const isSound =
    isExactRecord(value, KEYS) &&
    value.v === SECURE_MEDIA_V2_DESCRIPTOR_VERSION &&
    value.kind === 'secure-media-v2' &&
    isIdentifier(value.id, 32);
  if (!isSound || !isHeaderBox(value.control)) throw new Error('Повреждён MLS-заголовок потокового видео.');
  const { room, senderDevice, epoch, policyDigest } = value;
  const checkpoint = parseSecureChatCheckpoint({ room, device: senderDevice, epoch, policyDigest });
  // Built anew from the checked members, with the box reduced to its nonce and ciphertext.
  return {
    v: 4,
    kind: 'secure-media-v2',
    id: value.id as string,
    room: checkpoint.room,
    senderDevice: checkpoint.device,
    epoch: checkpoint.epoch,
    policyDigest: checkpoint.policyDigest,
    control: { nonce: value.control.nonce, ciphertext: value.control.ciphertext },
  };
}
