/*
 * Checks the stored header of an arriving video against the chat it should belong to. The parser
 * takes an unknown value, compares its address with the expected one, parses its parts, checks
 * that they agree with one another, and builds a fresh object with a fixed order of members. The
 * two assertions rely on that order, since they compare JSON texts. A value that fails a check
 * throws, and nothing is repaired.
 */
import { isIdentifier, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import type { ConnectionMode } from '@/core/formats/connection-mode';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { MessageOptions } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import type { MediaV2Producer } from './native-side';
import {
  checkpointMatches,
  isHeaderBox,
  type MediaV2Checkpoint,
  type MediaV2OpenManifest,
  parseMediaV2ConversationCheckpoint,
  parseMediaV2OpenManifest,
} from './records';
import { parseSecureMediaV2OpenDescriptor, type SecureMediaV2OpenDescriptor } from './secure-descriptor';

/** Which chat a header belongs to, as seen from the receiver. */
type Expected = { id: string; owner: string; peer: string; mode: ConnectionMode; origin: string };

/** The header of a video that arrives: all that is needed to receive it once more without the message that brought it. */
export type MediaV2ReceiveJournal = Expected & {
  v: 1;
  /** That of the message. */
  time: number;
  checkpoint: MediaV2Checkpoint;
  manifest: MediaV2OpenManifest;
  attachment: Attachment;
  options: MessageOptions;
} & (
    | { kind: 'pair'; box: SealedBox }
    | { kind: 'secure'; descriptor: SecureMediaV2OpenDescriptor; receiverDevice: string }
  );

export type PairJournal = Extract<MediaV2ReceiveJournal, { kind: 'pair' }>;
export type SecureJournal = Extract<MediaV2ReceiveJournal, { kind: 'secure' }>;

/**
 * Eleven members are shared. A pair adds `kind` and `box`, 11 + 2 = 13; a secure chat adds `kind`,
 * `descriptor` and `receiverDevice`, 11 + 3 = 14. A member added to the type must raise these
 * numbers too, or journals that carry it are refused.
 */
const PAIR_FIELDS = 13;
const SECURE_FIELDS = 14;

/**
 * Sensitive to the order of members: `{a, b}` and `{b, a}` differ, so both sides must be built in
 * the same order.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Always gives the members in the same order: two journals are the same when their texts are. */
export function parseMediaV2ReceiveJournal(value: unknown, expected: Expected): MediaV2ReceiveJournal {
  const { id, owner, peer, mode, origin } = expected;
  if (!isRecord(value) || !isOfChat(value, expected)) {
    throw new Error('Сохранённая загрузка относится к другому профилю или серверу.');
  }
  if (!isRecord(value.options)) throw new Error('Повреждены параметры сохранённого видео.');
  const checkpoint = parseMediaV2ConversationCheckpoint(value.checkpoint);
  const manifest = parseMediaV2OpenManifest(value.manifest);
  const attachment = parseAttachment(value.attachment);
  const { name, reservedBytes } = manifest;
  const { caption } = attachment;
  // The attachment can be derived from the manifest's name and size and its own caption, so it is
  // built anew and must come out the same. A missing or empty caption is left out of that.
  const isConsistent =
    manifest.id === id &&
    manifest.sender === peer &&
    manifest.recipient === owner &&
    checkpointMatches(manifest.checkpoint, checkpoint) &&
    isSame(attachment, mediaV2ProvisionalAttachment({ name, reservedBytes, ...(caption && { caption }) }));
  if (!isConsistent) throw new Error('Сохранённая загрузка видео повреждена.');
  const shared = {
    v: 1,
    id,
    owner,
    peer,
    mode,
    origin,
    time: value.time as number,
    checkpoint,
    manifest,
    attachment,
    options: parseMessageOptions(value.options, [owner, peer], Number.POSITIVE_INFINITY),
  } as const;
  // The result holds only known members, so a stray one would vanish unnoticed. The count catches
  // it: a pair with one extra has 14, not 13.
  const fields = Object.keys(value).length;

  if (value.kind === 'pair') {
    const { box } = value;
    if (fields !== PAIR_FIELDS || checkpoint.protocol !== 'pair-v2' || !isHeaderBox(box) || !/[^0]/.test(box.nonce)) {
      throw new Error('Повреждён конверт сохранённого видео.');
    }
    // Copied member by member, so anything else in the box is dropped and the order stays fixed
    // for the JSON comparison.
    return { ...shared, kind: 'pair', box: { nonce: box.nonce, ciphertext: box.ciphertext } };
  }

  const { receiverDevice } = value;
  if (fields !== SECURE_FIELDS || checkpoint.protocol !== 'secure-v3' || !isIdentifier(receiverDevice, 32)) {
    throw new Error('Повреждена привязка защищённого видео.');
  }
  const descriptor = parseSecureMediaV2OpenDescriptor(value.descriptor);
  const { room, senderDevice: device, epoch, policyDigest } = descriptor;
  // The descriptor carries its own binding to the chat. Put into the shape of a checkpoint, it is
  // compared in one go: room, device, epoch and policy digest.
  const isBound = checkpointMatches({ protocol: 'secure-v3', room, device, epoch, policyDigest }, checkpoint);
  if (descriptor.id !== id || !isBound) throw new Error('Изменилась привязка защищённого видео.');
  return { ...shared, kind: 'secure', descriptor, receiverDevice };
}

function isOfChat(value: UnknownRecord, expected: Expected): boolean {
  // The check of `time` here is what allows its cast to a number in the parser.
  return (
    value.v === 1 &&
    (value.kind === 'pair' || value.kind === 'secure') &&
    isIdentifier(value.id, 32) &&
    isIntegerWithin(value.time, 1) &&
    (['id', 'owner', 'peer', 'mode', 'origin'] as const).every(member => value[member] === expected[member])
  );
}

/** The header, opened once more, still describes the video that it did at first. */
export function assertSameMediaV2Manifest(value: unknown, saved: MediaV2OpenManifest): void {
  if (!isSame(parseMediaV2OpenManifest(value), saved)) throw new Error('Описание потокового видео изменилось.');
}

/** A header that comes once more is the one that came before. */
export function assertSameMediaV2Journal(first: MediaV2ReceiveJournal, second: MediaV2ReceiveJournal): void {
  if (!isSame(first, second)) throw new Error('Повторный заголовок потокового видео изменился.');
}

/** Tells a producer that is ready to go from a video that was only picked. */
export function isMediaV2Producer(value: unknown): value is MediaV2Producer {
  return isRecord(value) && typeof value.inspect === 'function' && typeof value.produce === 'function';
}
