/*
 * Seals and opens the open and final headers of a video in a secure chat. The checkpoint lies
 * inside the sealed data beside the header, and opening compares it with the reader's own. Both
 * headers take the same path and differ by the `OPEN` or `FINAL` entry that is passed along. The
 * chat's members are checked before opening, and both before and after sealing.
 */
import { throwIfAborted } from '@/basics/abort';
import type { UnknownRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { open, type PeerPacket, type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type { RandomSource } from '@/platform/random';
import { isFinalControl, isOpenControl, type MediaV2AuthenticatedControl } from './sealed-headers';

export type SecureHeaderConfig = {
  readonly identity: Identity;
  readonly peer: string;
  readonly mode: ConnectionMode;
  /** That of the message that shows the video. */
  readonly time: number;
  /** Those for whom the video is. */
  readonly checkpoint: SecureCheckpoint;
  readonly random: RandomSource;
  /** Fails when the chat has other members than before. */
  assertCurrent(signal: AbortSignal): Promise<void>;
};

const CANCELLED = 'Передача видео отменена.';
/**
 * Field, test and error text stay together, so one kind cannot pass for the other: a final header
 * read with `OPEN` has no `secureMediaV2Control` and counts as damaged.
 */
const OPEN = {
  field: 'secureMediaV2Control',
  isControl: isOpenControl,
  damaged: 'Повреждён заголовок защищённого видео.',
} as const;
const FINAL = {
  field: 'secureMediaV2Final',
  isControl: isFinalControl,
  damaged: 'Повреждён итог защищённого видео.',
} as const;

type Reader = Pick<SecureHeaderConfig, 'identity' | 'peer' | 'checkpoint'>;

/** What the open header of a video says, whoever belongs to the chat by now. */
export function openSecureMediaV2Control(reader: Reader, box: SealedBox): UnknownRecord {
  // Asks no relay and takes no signal, but the box must still name the reader's checkpoint.
  return openHeader(reader, box, OPEN);
}

function openHeader(
  { identity, peer, checkpoint }: Reader,
  box: SealedBox,
  { field, isControl, damaged }: typeof OPEN | typeof FINAL,
): UnknownRecord {
  const { type, data } = open(box, identity, peer);
  // Compared as text, so the order of members counts too: the reader's checkpoint needs the order
  // that `parseSecureChatCheckpoint` gives, as the sealing side uses it. A packet without a
  // checkpoint fails here as well.
  if (JSON.stringify(data.checkpoint) !== JSON.stringify(checkpoint)) {
    throw new Error('Изменился состав защищённой беседы.');
  }
  const control = data[field];
  if (type !== 'attachment' || !isControl(control)) throw new Error(damaged);
  return control;
}

/** Headers between the two accounts of a secure chat. Each says for whom the video is: for others it counts for nothing. */
export function createSecureMediaV2AuthenticatedControl(config: SecureHeaderConfig): MediaV2AuthenticatedControl {
  const { identity, peer, mode, time, random, assertCurrent } = config;
  // Parsed once, so that sealing and comparing use the same form.
  const checkpoint = parseSecureChatCheckpoint(config.checkpoint);

  async function check(signal: AbortSignal): Promise<void> {
    throwIfAborted(signal, CANCELLED);
    await assertCurrent(signal);
    // The transfer may have been cancelled while the members were being checked.
    throwIfAborted(signal, CANCELLED);
  }

  async function sealed(id: string, content: UnknownRecord, signal: AbortSignal): Promise<SealedBox> {
    await check(signal);
    const data = { checkpoint, ...content };
    const packet: PeerPacket = { v: 1, id, from: identity.publicKey, to: peer, mode, time, type: 'attachment', data };
    const box = seal(packet, identity, random);
    // If the members changed or the transfer was cancelled meanwhile, the finished box is dropped
    // instead of returned.
    await check(signal);
    return box;
  }

  async function opened(box: SealedBox, header: typeof OPEN | typeof FINAL, signal: AbortSignal) {
    await check(signal);
    return openHeader({ identity, peer, checkpoint }, box, header);
  }

  return {
    sealOpen: (control, signal) => sealed(control.manifest.id, { [OPEN.field]: control }, signal),
    openOpen: (box, signal) => opened(box, OPEN, signal),
    sealFinal: (control, signal) => sealed(control.manifest.id, { [FINAL.field]: control }, signal),
    openFinal: (box, signal) => opened(box, FINAL, signal),
  };
}
