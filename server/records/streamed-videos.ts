/*
 * Takes videos in as numbered segments, hands them out again and moves each video through its
 * states. An `open` video takes segments, `finishVideo` makes it `final` once they are complete,
 * and `endVideo` drops them and leaves it `delivered` or `withdrawn`. Segments go out in chosen
 * batches, or as one download from a `final` video. Callers look up the video and pass the tables
 * it lives in, so the same steps serve both kinds.
 */
import type { UnknownRecord } from '@/basics/record-checks';
import { invalid, readBox, readInteger, readQueryInteger, readQueryIntegers } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { LongReply, Reply, type Route, type Server } from '../ground/server';
import { RETENTION_MS } from './inbox';
import {
  DOWNLOAD_TYPE,
  downloadBytes,
  keepSegments,
  LARGEST_SOURCE,
  LARGEST_VIDEO,
  LONGEST_HEADER,
  loadSegment,
  MOST_SEGMENTS,
  notThere,
  readSegments,
  SEGMENTS_OFFER,
  SEGMENTS_TYPE,
  type SegmentTable,
  type StreamedVideo,
  segmentFrames,
  storedOf,
  writeSegments,
} from './video-segments';

/** Videos between two contacts, and those in secure rooms: only who may send and fetch them differs. */
export type VideoTables = {
  /**
   * Table names go straight into the SQL text, so the type admits just these literals.
   */
  readonly videos: 'videos' | 'secure_videos';
  readonly segments: SegmentTable;
};

/** SQL for what the server keeps of every streamed video. */
export const VIDEO_COLUMNS = `
  video INTEGER PRIMARY KEY,
  id TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'open',
  source_bytes INTEGER NOT NULL,
  reserved_bytes INTEGER NOT NULL,
  max_segments INTEGER NOT NULL,
  actual_bytes INTEGER,
  actual_segments INTEGER,
  final_nonce BLOB,
  final_ciphertext BLOB,
  expires INTEGER NOT NULL`;

/** SQL for what a video may take, and for how much of that may still come: every segment counts as the longest. */
export const heldSegments = (table: SegmentTable) => ({
  bytes: (video: string) => `iif(${video}.state IN ('open', 'final'), ${video}.reserved_bytes, 0)`,
  // Were a segment at most 1,000 bytes, a reservation of 10,000 with 3 segments stored would leave
  // 7,000 missing. A `final` video waits for nothing more, but `bytes` still counts its whole
  // reservation.
  missing: (video: string) => `iif(${video}.state = 'open', max(0, ${video}.reserved_bytes
    - (SELECT COUNT(*) FROM ${table} WHERE video = ${video}.video) * ${SEGMENTS_OFFER.maxSegmentBytes}), 0)`,
});

/** For the route that takes segments. */
export const TAKES_SEGMENTS: Pick<Route, 'binary'> = {
  binary: new Map([[SEGMENTS_TYPE, SEGMENTS_OFFER.maxBodyBytes]]),
};

/** What a video will take at the most. */
export type VideoSize = {
  readonly sourceBytes: number;
  readonly reservedBytes: number;
  readonly maxSegments: number;
};

export const isThere = ({ state }: StreamedVideo) => state === 'open' || state === 'final';

export const goneVideo = (status = 410) => new Refusal(status, 'Видео больше нет на сервере.');

export function requireProtocol({ protocol }: UnknownRecord): void {
  if (protocol !== 2) throw invalid();
}

export function readVideoSize(body: UnknownRecord): VideoSize {
  requireProtocol(body);
  if (body.mediaKind !== 'video') throw invalid();
  return {
    sourceBytes: readInteger(body.sourceBytes, 1, LARGEST_SOURCE),
    reservedBytes: readInteger(body.reservedBytes, 1, LARGEST_VIDEO),
    maxSegments: readInteger(body.maxSegments, 2, MOST_SEGMENTS),
  };
}

export function hasSize(video: StreamedVideo, { sourceBytes, reservedBytes, maxSegments }: VideoSize): boolean {
  return (
    video.source_bytes === sourceBytes && video.reserved_bytes === reservedBytes && video.max_segments === maxSegments
  );
}

/** `own` finds the caller's video of that id. */
export function takeSegments(
  server: Server,
  { segments }: VideoTables,
  bytes: Buffer | undefined,
  own: (id: string) => StreamedVideo,
): unknown {
  if (!bytes) throw invalid();
  const { id, parts } = readSegments(bytes);
  // The id stands inside the frame, so the bytes have to be read before the video can be looked
  // up.
  const video = own(id);
  // The recipient has deleted it meanwhile, and the sender can't be told.
  if (video.state === 'delivered') {
    const uploaded = parts.map(({ part }) => part);
    return { ok: true, uploaded, contiguousSegments: 0, segmentCount: parts.length };
  }
  return keepSegments(server, segments, video, parts);
}

/** The same once more is fine. */
export function finishVideo(server: Server, tables: VideoTables, video: StreamedVideo, body: UnknownRecord): object {
  requireProtocol(body);
  const actualBytes = readInteger(body.actualBytes, 1, video.reserved_bytes);
  const actualSegments = readInteger(body.actualSegments, 1, video.max_segments);
  const { nonce, ciphertext } = readBox(body, LONGEST_HEADER);
  // A repeat in a later state passes the same checks of the body, but writes nothing: the first
  // nonce and ciphertext stay.
  if (video.state === 'open') {
    const { count, contiguous } = storedOf(server, tables.segments, video);
    // Both numbers are needed: segments 0 to 3 and 5 make a count of 5 but a run of 4, so a gap is
    // refused even when the total is right.
    if (count !== actualSegments || contiguous !== count) throw notThere(409);
    server
      .sql(
        `UPDATE ${tables.videos} SET state = 'final', actual_bytes = ?, actual_segments = ?, final_nonce = ?,
           final_ciphertext = ? WHERE video = ?`,
      )
      .run(actualBytes, actualSegments, nonce, ciphertext, video.video);
  }
  return { ok: true, ready: true };
}

/** Drops the content. What stays answers late repeats. */
export function endVideo(
  { sql, now }: Server,
  { videos, segments }: VideoTables,
  video: StreamedVideo,
  end: 'delivered' | 'withdrawn',
): void {
  // The first end stands: a delivered video doesn't become a withdrawn one, and a repeat doesn't
  // put off its expiry.
  if (!isThere(video)) return;
  sql(`DELETE FROM ${segments} WHERE video = ?`).run(video.video);
  sql(`UPDATE ${videos} SET state = ?, final_nonce = NULL, final_ciphertext = NULL, expires = ? WHERE video = ?`).run(
    end,
    now() + RETENTION_MS,
    video.video,
  );
}

/** From which segment on somebody wants to hear what there is. */
export function firstWanted(query: URLSearchParams): number {
  const after = query.get('after');
  // `after` names the last segment that somebody has: 4 gives 5, while -1 or nothing at all gives
  // 0.
  return after === null || after === '-1' ? 0 : readQueryInteger(after, MOST_SEGMENTS) + 1;
}

export function segmentsReply(
  server: Server,
  { segments }: VideoTables,
  video: StreamedVideo,
  query: URLSearchParams,
): Reply {
  const asked = readQueryIntegers(query.get('segments'), MOST_SEGMENTS - 1, SEGMENTS_OFFER.maxSegments);
  const frame = writeSegments(
    video.id,
    asked.map(segment => loadSegment(server, segments, video, segment)),
  );
  if (frame.length > SEGMENTS_OFFER.maxBodyBytes) throw invalid();
  return new Reply(200, frame, SEGMENTS_TYPE);
}

export function downloadReply(
  server: Server,
  { segments }: VideoTables,
  video: StreamedVideo,
  query: URLSearchParams,
): LongReply {
  const from = readQueryInteger(query.get('from'), MOST_SEGMENTS - 1);
  // The total and the frames are worked out separately from the same `from` and have to agree. An
  // `open` video could still gain segments in between.
  if (video.state !== 'final') throw notThere();
  const bytes = downloadBytes(server, segments, video, from);
  return new LongReply(DOWNLOAD_TYPE, bytes, segmentFrames(server, segments, video, from));
}
