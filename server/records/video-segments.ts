/*
 * Stores the sealed segments of a video, tells which ones are there and gives them out again. A
 * batch from a device goes through `readSegments` into `keepSegments`, which checks, stores and
 * counts it; `statusReply` tells a device where to go on. For a download, `segmentFrames` loads
 * and frames one segment after the other. The caller chooses the table and brings the row of the
 * video, whose state is only read here.
 */
import { requireDiskRoom } from '../ground/disk-room';
import { invalid } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Server } from '../ground/server';
import { lengthOf, type PartBytes, readPartFrame, writePartFrame } from './file-part-frames';

export const SEGMENTS_TYPE = 'application/vnd.rivu.media-v2-segments-v1';
export const DOWNLOAD_TYPE = 'application/vnd.rivu.media-v2-download-v1';
/** Asks for the size of each segment, too. */
export const WITH_SIZES = 'rivu-media-v2-segment-sizes=1';

/** What a device may send at once, and what it must be able to take. */
export const SEGMENTS_OFFER = {
  v: 2,
  format: 'rivu-media-v2-segments-v1',
  maxSegments: 8,
  maxBodyBytes: 4_194_304,
  maxSegmentBytes: 1_048_576,
} as const;
const FRAME = { letters: 'VSK2', longest: SEGMENTS_OFFER.maxSegmentBytes } as const;

export const LARGEST_SOURCE = 2_147_483_648;
export const LARGEST_VIDEO = 104_857_600;
export const MOST_SEGMENTS = 4096;
/** Hex characters of a sealed header. */
export const LONGEST_HEADER = 80_000;

/**
 * More than this needs a further status request with a larger `first`.
 */
const MOST_LISTED = 64;
/** What sealing adds to a segment. */
const SEAL_BYTES = 16;

/** Where sealed segments lie: of videos between two contacts, and of those in secure rooms. */
export type SegmentTable = 'video_segments' | 'secure_video_segments';

/**
 * `video` is the number under which the segments lie in their table, `id` is the name that goes
 * into the frames. The nullable fields must be filled once the state is 'final': `statusReply`
 * then reads the last two without a check.
 */
export type StreamedVideo = {
  readonly video: number;
  readonly id: string;
  readonly state: string;
  readonly source_bytes: number;
  readonly reserved_bytes: number;
  readonly max_segments: number;
  readonly actual_bytes: number | null;
  readonly actual_segments: number | null;
  readonly final_nonce: Buffer | null;
  readonly final_ciphertext: Buffer | null;
};

/** SQL for the segments of the videos in `videos`. */
export const segmentTable = (table: SegmentTable, videos: string) => `
  CREATE TABLE IF NOT EXISTS ${table} (
    video INTEGER NOT NULL REFERENCES ${videos} ON DELETE CASCADE,
    segment INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (video, segment)
  ) STRICT;`;

type Stored = {
  readonly count: number;
  /** From the first one on without a gap. */
  readonly contiguous: number;
  readonly bytes: number;
};

export const notThere = (status = 425) => new Refusal(status, 'Файл ещё загружается.');

/**
 * The limits come from the offer, so what devices are told about the number and size of segments
 * can't differ from what is accepted.
 */
export function readSegments(bytes: Buffer): { id: string; parts: PartBytes[] } {
  return readPartFrame(bytes, SEGMENTS_OFFER.maxSegments, FRAME);
}

export function writeSegments(id: string, segments: readonly PartBytes[]): Buffer {
  return writePartFrame(id, segments, FRAME.letters);
}

/** A segment that is there already stays: devices seal each one the same way every time. */
export function keepSegments(
  server: Server,
  table: SegmentTable,
  video: StreamedVideo,
  parts: readonly PartBytes[],
): unknown {
  const uploaded = parts.map(({ part }) => part);
  // The whole batch is refused before anything is written. Numbers start at 0, so with a maximum
  // of 4 the last one allowed is 3; a batch with 2 and 2 gives a set of one and fails as well.
  if (new Set(uploaded).size < parts.length || uploaded.some(segment => segment >= video.max_segments)) throw invalid();
  // In any other state nothing is written, but the device still gets the counts.
  if (video.state === 'open') {
    requireDiskRoom(server, lengthOf(parts), 'begun');
    const store = server.sql(`INSERT OR IGNORE INTO ${table} VALUES (?, ?, ?, ?)`);
    for (const { part, nonce, ciphertext } of parts) store.run(video.video, part, nonce, ciphertext);
  }
  // Counted anew from the table, so a segment that was sent twice weighs once.
  const { count, contiguous, bytes: stored } = storedOf(server, table, video);
  // The reservation leaves out what sealing adds: 1,000 reserved bytes and at most 4 segments
  // allow 1,064 stored ones.
  if (stored > video.reserved_bytes + SEAL_BYTES * video.max_segments) throw invalid();
  return { ok: true, uploaded, contiguousSegments: contiguous, segmentCount: count };
}

export function storedSegments({ sql }: Server, table: SegmentTable, { video }: StreamedVideo): number[] {
  return sql<{ segment: number }>(`SELECT segment FROM ${table} WHERE video = ? ORDER BY segment`)
    .all(video)
    .map(({ segment }) => segment);
}

/**
 * Each segment is compared with its place in the order. Of 0, 1 and 3 the places are 0, 1 and 2:
 * the first two agree, so `contiguous` is 2 while `count` is 3. After a gap no number can agree
 * again, as each is larger than its place. Without segments `total` gives 0 where `SUM` would give
 * null.
 */
export function storedOf({ sql }: Server, table: SegmentTable, { video }: StreamedVideo): Stored {
  return sql<Stored>(
    // The content stays out of the numbering, which would copy all of it.
    `SELECT COUNT(*) AS count, CAST(total(length(ciphertext)) AS INTEGER) AS bytes,
       (SELECT CAST(total(segment = place) AS INTEGER)
        FROM (SELECT segment, ROW_NUMBER() OVER (ORDER BY segment) - 1 AS place
          FROM ${table} WHERE video = ?)) AS contiguous
     FROM ${table} WHERE video = ?`,
  ).get(video, video)!;
}

export function statusReply(
  server: Server,
  table: SegmentTable,
  video: StreamedVideo,
  first: number,
  withSizes: boolean,
): object {
  const { count, contiguous, bytes } = storedOf(server, table, video);
  // One row more than is listed: a 65th tells that there are `more`, without another query.
  const rows = server
    .sql<{ segment: number; bytes: number }>(
      `SELECT segment, length(ciphertext) AS bytes FROM ${table} WHERE video = ? AND segment >= ?
       ORDER BY segment LIMIT ${MOST_LISTED + 1}`,
    )
    .all(video.video, first);
  const listed = rows.slice(0, MOST_LISTED);
  const { state, actual_bytes: actualBytes, actual_segments: actualSegments, final_nonce, final_ciphertext } = video;
  return {
    protocol: 2,
    state,
    ready: state === 'final',
    sourceBytes: video.source_bytes,
    reservedBytes: video.reserved_bytes,
    maxSegments: video.max_segments,
    contiguousSegments: contiguous,
    segmentCount: count,
    wireBytes: bytes,
    available: listed.map(({ segment }) => segment),
    more: rows.length > listed.length,
    segmentBatch: SEGMENTS_OFFER,
    ...(withSizes && { segmentWireBytes: listed.map(row => row.bytes) }),
    ...(state === 'final' && {
      actualBytes,
      actualSegments,
      final: { nonce: final_nonce!.toString('hex'), ciphertext: final_ciphertext!.toString('hex') },
    }),
  };
}

export function loadSegment(
  { sql }: Server,
  table: SegmentTable,
  { video }: StreamedVideo,
  segment: number,
): PartBytes {
  const stored = sql<PartBytes>(
    `SELECT segment AS part, nonce, ciphertext FROM ${table} WHERE video = ? AND segment = ?`,
  ).get(video, segment);
  // During a download this ends the generator midway, after the earlier frames have gone out.
  if (!stored) throw notThere();
  return stored;
}

/** Each segment is a batch of its own: whoever has a slow connection can use what came before it broke. */
export function* segmentFrames(
  server: Server,
  table: SegmentTable,
  video: StreamedVideo,
  from: number,
): Generator<Buffer> {
  // The next segment is read only when the receiver of the frames asks for it. While
  // `actual_segments` is null the comparison fails at once and nothing is sent.
  for (let segment = from; segment < video.actual_segments!; segment++) {
    yield writeSegments(video.id, [loadSegment(server, table, video, segment)]);
  }
}

/**
 * Adds 56 bytes to the ciphertext of each segment: 1,000 and 500 make 1,612. It counts all that is
 * stored from `from` on, whereas `segmentFrames` stops at `actual_segments`.
 */
export function downloadBytes({ sql }: Server, table: SegmentTable, { video }: StreamedVideo, from: number): number {
  return sql<{ bytes: number }>(
    `SELECT CAST(total(length(ciphertext) + 56) AS INTEGER) AS bytes FROM ${table}
     WHERE video = ? AND segment >= ?`,
  ).get(video, from)!.bytes;
}
