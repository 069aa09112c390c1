/*
 * Turns the server's answers about videos in secure chats into typed values, or throws. A start
 * reply is either the short form of a delivered video or a status with the list of stored
 * segments, which then goes through the status parser. Where the caller gives a checkpoint, a
 * status for any other is refused. The capability is compared with this app's own limits.
 */
import { isExactRecord, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import {
  MEDIA_V2_MAX_SEGMENTS,
  MEDIA_V2_SOURCE_MAX_BYTES,
  MEDIA_V2_STORED_MAX_BYTES,
} from '@/model/messages/streaming-video-card';
import {
  type MediaV2BatchPolicy,
  type MediaV2StatusReply,
  parseMediaV2SegmentBatch,
  parseMediaV2Status,
} from '@/net/api/frames/media-v2-records';

/** What the server says of a video in a secure chat: as of any other, and for whom it is. */
export type SecureMediaV2Status = MediaV2StatusReply & {
  room: string;
  senderDevice: string;
  epoch: number;
  policyDigest: string;
};

export type SecureMediaV2Start =
  | { delivered: true; protocol: 2; segmentBatch: MediaV2BatchPolicy; uploaded: [] }
  | { delivered: false; status: SecureMediaV2Status; uploaded: number[] };

const INVALID_STATUS = 'Неверный статус потокового видео в защищённом чате.';
const INVALID_START = 'Неверный ответ начала защищённого видео.';
/**
 * The highest `required` count that an acknowledgement may name.
 */
const MOST_ACKNOWLEDGED = 100;

export const SECURE_MEDIA_V2_SCOPE = 'secure-personal';
export const SECURE_MEDIA_V2_OPEN_HEADER = 'mls-application';

/** With `expected`, fails for a video that is for other members. */
export function parseSecureMediaV2Status(value: unknown, expected?: SecureCheckpoint): SecureMediaV2Status {
  // The mere presence of `segmentWireBytes` is enough to refuse the reply, whatever its value.
  if (!isRecord(value) || 'segmentWireBytes' in value) throw new Error(INVALID_STATUS);
  // The four members that name the audience are taken out, and the rest is parsed as an ordinary
  // status.
  const { room, senderDevice, epoch, policyDigest, ...status } = value;
  const checkpoint = parseSecureChatCheckpoint({ room, device: senderDevice, epoch, policyDigest });
  // Both sides pass through the same parser first, so the order in which the server wrote the
  // members does not matter.
  if (expected && JSON.stringify(checkpoint) !== JSON.stringify(parseSecureChatCheckpoint(expected))) {
    throw new Error('Сервер вернул медиа другой контрольной точки MLS.');
  }
  const { device, ...binding } = checkpoint;
  return { ...parseMediaV2Status(status), ...binding, senderDevice: device };
}

export function parseSecureMediaV2Start(value: unknown, expected?: SecureCheckpoint): SecureMediaV2Start {
  const indexes: unknown = isRecord(value) && value.uploaded;
  if (!isRecord(value) || !isRising(indexes)) throw new Error(INVALID_START);
  // The presence of `delivered` chooses the form, not its value: a reply that says `delivered:
  // false` is refused. The false in the result below is set here, not read.
  if ('delivered' in value) {
    const keys = ['delivered', 'protocol', 'segmentBatch', 'uploaded'];
    const isDelivered = isExactRecord(value, keys) && value.delivered === true && value.protocol === 2;
    if (!isDelivered || indexes.length > 0) throw new Error(INVALID_START);
    const segmentBatch = parseMediaV2SegmentBatch(value.segmentBatch);
    return { delivered: true, protocol: 2, segmentBatch, uploaded: [] };
  }
  const { uploaded: _, ...reply } = value;
  const status = parseSecureMediaV2Status(reply, expected);
  // The list and the status must agree: `uploaded` of [0, 1, 4] needs a `segmentCount` of 3.
  if (indexes.length !== status.segmentCount) throw new Error('Неверный ответ возобновления защищённого видео.');
  return { delivered: false, status, uploaded: [...indexes] };
}

/** Segments in their order, each once. */
function isRising(value: unknown): value is number[] {
  if (!Array.isArray(value)) return false;
  return value.every((index, place) => {
    // Each index must exceed the one before. For [0, 2, 5] the lowest allowed are 0, 1 and 3, so
    // it passes; in [2, 2] the second would have to be at least 3. `every` stops at the first
    // failure, so the previous value is known to be an integer. An empty list passes.
    const lowest = place === 0 ? 0 : value[place - 1] + 1;
    return isIntegerWithin(index, lowest, MEDIA_V2_MAX_SEGMENTS - 1);
  });
}

/** How many devices have the video, of those that are to get it. */
export function parseSecureMediaV2Ack(value: unknown): {
  ok: true;
  complete: boolean;
  acknowledged: number;
  required: number;
} {
  // The short form has no counts and is read as one device of one.
  if (isExactRecord(value, ['ok', 'complete']) && value.ok === true && value.complete === true) {
    return { ok: true, complete: true, acknowledged: 1, required: 1 };
  }
  if (isExactRecord(value, ['ok', 'complete', 'acknowledged', 'required']) && value.ok === true) {
    const { complete, acknowledged, required } = value;
    // `required` is tested first because it is the upper bound for `acknowledged`.
    const isCounted = isIntegerWithin(required, 1, MOST_ACKNOWLEDGED) && isIntegerWithin(acknowledged, 0, required);
    // `complete` must match the counts: 2 of 3 passes with false and fails with true.
    if (isCounted && complete === (acknowledged === required)) return { ok: true, complete, acknowledged, required };
  }
  throw new Error('Неверное подтверждение защищённого видео.');
}

export type SecureMediaV2Capability = {
  protocol: 2;
  scope: typeof SECURE_MEDIA_V2_SCOPE;
  openHeader: typeof SECURE_MEDIA_V2_OPEN_HEADER;
  maxSourceBytes: number;
  maxStoredBytes: number;
  maxSegments: number;
  segmentBatch: MediaV2BatchPolicy;
};

/** Whether a server takes streamed videos in secure chats, exactly as this app sends them. */
export function parseSecureMediaV2Capability(value: unknown): SecureMediaV2Capability {
  const capability = {
    protocol: 2,
    scope: SECURE_MEDIA_V2_SCOPE,
    openHeader: SECURE_MEDIA_V2_OPEN_HEADER,
    maxSourceBytes: MEDIA_V2_SOURCE_MAX_BYTES,
    maxStoredBytes: MEDIA_V2_STORED_MAX_BYTES,
    maxSegments: MEDIA_V2_MAX_SEGMENTS,
  } as const;
  // Strict equality, so a server with higher limits is refused just like one with lower limits.
  // `segmentBatch` is the one member that the server may choose, within what its parser accepts.
  const isSame =
    isExactRecord(value, [...Object.keys(capability), 'segmentBatch']) &&
    Object.entries(capability).every(([name, member]) => value[name] === member);
  if (!isSame) throw new Error('Сервер не поддерживает потоковое видео в защищённом чате. Обновите Rivu.');
  return { ...capability, segmentBatch: parseMediaV2SegmentBatch(value.segmentBatch) };
}
