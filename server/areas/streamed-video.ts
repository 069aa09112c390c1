import {
  type BoxBytes,
  invalid,
  readBox,
  readId,
  readInteger,
  readKey,
  readQueryInteger,
  readQueryIntegers,
} from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import { type Area, forPeople, LongReply, OK, Reply, type Request, type Server } from '../ground/server';
import { endsWithEnvelope } from '../records/envelope-content';
import { envelopeState, idTaken, postEnvelope, RETENTION_MS, tooMuchWaiting, withdrawEnvelope } from '../records/inbox';
import { hasBlocked, requirePair } from '../records/pairs';
import {
  DOWNLOAD_TYPE,
  downloadBytes,
  keepSegments,
  LARGEST_SOURCE,
  LARGEST_VIDEO,
  LONGEST_HEADER,
  loadSegment,
  MOST_SEGMENTS,
  MOST_WAITING_BYTES,
  notThere,
  readSegments,
  SEGMENTS_OFFER,
  SEGMENTS_TYPE,
  type StreamedVideo,
  segmentFrames,
  segmentTable,
  statusReply,
  storedOf,
  storedSegments,
  WITH_SIZES,
  writeSegments,
} from '../records/video-segments';

const TABLE = 'video_segments';

/** Longer than the message that announces it. */
const VIDEO_MS = RETENTION_MS + 86_400_000;

type State = 'open' | 'final' | 'delivered' | 'withdrawn';

interface VideoRow extends StreamedVideo {
  readonly sender: string;
  readonly recipient: string;
  readonly state: State;
  readonly header_digest: string;
}

/** Videos that are fetched while their sender is still encoding them: a sealed header, sealed segments, a sealed end. */
export const streamedVideo: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS video_takers (
      person TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS videos (
      video INTEGER PRIMARY KEY,
      sender TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      state TEXT NOT NULL,
      source_bytes INTEGER NOT NULL,
      reserved_bytes INTEGER NOT NULL,
      max_segments INTEGER NOT NULL,
      header_digest TEXT NOT NULL,
      expires INTEGER NOT NULL,
      actual_bytes INTEGER,
      actual_segments INTEGER,
      final_nonce BLOB,
      final_ciphertext BLOB,
      UNIQUE (sender, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS videos_by_recipient ON videos (recipient);
    CREATE INDEX IF NOT EXISTS videos_by_expiry ON videos (expires);
    ${segmentTable(TABLE, 'videos')}`,
  expiring: ['videos'],
  open(server) {
    const { sql } = server;

    return {
      routes: {
        'POST /api/media-v2/protocol': forPeople(({ body }, caller) => {
          requireProtocol(body);
          sql('INSERT OR IGNORE INTO video_takers VALUES (?)').run(caller.key);
          return {
            protocol: 2,
            segmentBatch: SEGMENTS_OFFER,
            maxSourceBytes: LARGEST_SOURCE,
            maxStoredBytes: LARGEST_VIDEO,
          };
        }),

        'POST /api/media-v2/start': forPeople((request, caller) => {
          const start = readStart(request);
          requirePair(server, caller.key, start.recipient, request.body.pairEpoch);
          if (!sql('SELECT 1 FROM video_takers WHERE person = ?').get(start.recipient)) {
            throw new Refusal(
              426,
              'Собеседнику нужно обновить Rivu, чтобы получать новые видео. Отправка в старом формате отключена.',
            );
          }
          return startVideo(server, caller.key, start);
        }),

        'POST /api/media-v2/recover': forPeople((request, caller) => {
          const start = readStart(request);
          const video = requireOwnVideo(server, caller.key, start.id);
          if (!isSameVideo(video, start)) throw idTaken();
          return startReply(server, video);
        }),

        'POST /api/media-v2/segments': forPeople(
          ({ bytes }, caller) => {
            if (!bytes) throw invalid();
            return storeSegments(server, caller.key, bytes);
          },
          { binary: new Map([[SEGMENTS_TYPE, SEGMENTS_OFFER.maxBodyBytes]]) },
        ),

        'POST /api/media-v2/finalize': forPeople(({ body }, caller) => {
          requireProtocol(body);
          const video = requireOwnVideo(server, caller.key, readId(body.id));
          const actualBytes = readInteger(body.actualBytes, 1, video.reserved_bytes);
          const actualSegments = readInteger(body.actualSegments, 1, video.max_segments);
          const box = readBox(body, LONGEST_HEADER);
          if (video.state === 'open') {
            const { count, contiguous } = storedOf(server, TABLE, video);
            if (count !== actualSegments || contiguous !== count) throw notThere(409);
            sql(
              `UPDATE videos SET state = 'final', actual_bytes = ?, actual_segments = ?,
                 final_nonce = ?, final_ciphertext = ? WHERE video = ?`,
            ).run(actualBytes, actualSegments, box.nonce, box.ciphertext, video.video);
          }
          return { ok: true, ready: true };
        }),

        // Nobody knows whether the answer arrives: the same again is fine.
        'POST /api/media-v2/cancel': forPeople(({ body }, caller) => {
          requireProtocol(body);
          const video = findVideo(server, caller.key, readId(body.id));
          if (!video) throw gone(404);
          if (video.state !== 'delivered') withdrawEnvelope(server, video.recipient, caller.key, video.id);
          return { ok: true, cancelled: true };
        }),

        // Nobody is woken from outside, so there are no wakes to end.
        'POST /api/media-v2/header-ack': forPeople(({ body }) => {
          requireProtocol(body);
          readKey(body.sender);
          readId(body.id);
          return OK;
        }),

        'GET /api/media-v2/status': forPeople(({ query, headers }, caller) => {
          const video = findVideo(server, readKey(query.get('sender')), readId(query.get('id')));
          if (!video || (video.recipient !== caller.key && video.sender !== caller.key)) throw gone(404);
          if (!isThere(video)) throw gone();
          const after = query.get('after');
          const first = after === null || after === '-1' ? 0 : readQueryInteger(after, MOST_SEGMENTS) + 1;
          return statusReply(server, TABLE, video, first, headers.accept?.includes(WITH_SIZES) === true);
        }),

        'GET /api/media-v2/segments': forPeople(({ query }, caller) => {
          const video = requireReceivedVideo(server, caller.key, query);
          const asked = readQueryIntegers(query.get('segments'), MOST_SEGMENTS - 1, SEGMENTS_OFFER.maxSegments);
          const frame = writeSegments(
            video.id,
            asked.map(segment => loadSegment(server, TABLE, video, segment)),
          );
          if (frame.length > SEGMENTS_OFFER.maxBodyBytes) throw invalid();
          return new Reply(200, frame, SEGMENTS_TYPE);
        }),

        'GET /api/media-v2/download': forPeople(({ query }, caller) => {
          const video = requireReceivedVideo(server, caller.key, query);
          const from = readQueryInteger(query.get('from'), MOST_SEGMENTS - 1);
          if (video.state !== 'final') throw notThere();
          return new LongReply(
            DOWNLOAD_TYPE,
            downloadBytes(server, TABLE, video, from),
            segmentFrames(server, TABLE, video, from),
          );
        }),
      },

      after: endsWithEnvelope(server, 'videos', findVideo, endVideo),
    };
  },
};

interface Start {
  readonly recipient: string;
  readonly id: string;
  readonly sourceBytes: number;
  readonly reservedBytes: number;
  readonly maxSegments: number;
  readonly header: BoxBytes;
}

function requireProtocol({ protocol }: Request['body']): void {
  if (protocol !== 2) throw invalid();
}

function readStart({ body }: Request): Start {
  requireProtocol(body);
  if (body.mediaKind !== 'video') throw invalid();
  return {
    recipient: readKey(body.recipient),
    id: readId(body.id),
    sourceBytes: readInteger(body.sourceBytes, 1, LARGEST_SOURCE),
    reservedBytes: readInteger(body.reservedBytes, 1, LARGEST_VIDEO),
    maxSegments: readInteger(body.maxSegments, 2, MOST_SEGMENTS),
    header: readBox(body, LONGEST_HEADER),
  };
}

const headerDigest = ({ header }: Start) => digest(header.nonce, header.ciphertext);

function isSameVideo(video: VideoRow, start: Start): boolean {
  return (
    video.recipient === start.recipient &&
    video.source_bytes === start.sourceBytes &&
    video.reserved_bytes === start.reservedBytes &&
    video.max_segments === start.maxSegments &&
    video.header_digest === headerDigest(start)
  );
}

function startVideo(server: Server, sender: string, start: Start): unknown {
  const { sql } = server;
  const { recipient, id, header } = start;
  let video = findVideo(server, sender, id);
  const envelope = envelopeState(server, recipient, sender, id);
  if (video?.state === 'withdrawn' || envelope === 'withdrawn') throw gone();
  if (video && !isSameVideo(video, start)) throw idTaken();
  if (!video && envelope !== 'taken') {
    const waiting = sql<{ bytes: number }>(
      `SELECT total(reserved_bytes) AS bytes FROM videos WHERE sender = ? AND state IN ('open', 'final')`,
    ).get(sender)!;
    if (waiting.bytes + start.reservedBytes > MOST_WAITING_BYTES) throw tooMuchWaiting();
    sql(
      `INSERT INTO videos (sender, recipient, id, state, source_bytes, reserved_bytes, max_segments, header_digest, expires)
       VALUES (?, ?, ?, 'open', ?, ?, ?, ?, ?)`,
    ).run(
      sender,
      recipient,
      id,
      start.sourceBytes,
      start.reservedBytes,
      start.maxSegments,
      headerDigest(start),
      server.now() + VIDEO_MS,
    );
    video = findVideo(server, sender, id);
  }
  if (video && isThere(video)) {
    sql('UPDATE videos SET expires = ? WHERE video = ?').run(server.now() + VIDEO_MS, video.video);
    // The sender isn't told of a block.
    if (!hasBlocked(server, recipient, sender)) {
      postEnvelope(server, { recipient, sender, id, kind: 'message', box: header });
    }
  }
  return startReply(server, video);
}

/** Without a record the recipient has had the video for long. */
function startReply(server: Server, video: VideoRow | undefined): unknown {
  const reply = { protocol: 2, segmentBatch: SEGMENTS_OFFER };
  if (!video || !isThere(video)) return { ...reply, delivered: true, uploaded: [] };
  const uploaded = storedSegments(server, TABLE, video);
  return { ...reply, delivered: false, state: video.state, uploaded };
}

function findVideo({ sql }: Server, sender: string, id: string): VideoRow | undefined {
  return sql<VideoRow>('SELECT * FROM videos WHERE sender = ? AND id = ?').get(sender, id);
}

const isThere = ({ state }: VideoRow) => state === 'open' || state === 'final';

function requireOwnVideo(server: Server, sender: string, id: string): VideoRow {
  const video = findVideo(server, sender, id);
  if (!video) throw gone(404);
  if (video.state === 'withdrawn') throw gone();
  return video;
}

function requireReceivedVideo(server: Server, recipient: string, query: URLSearchParams): VideoRow {
  const video = findVideo(server, readKey(query.get('sender')), readId(query.get('id')));
  if (video?.recipient !== recipient) throw gone(404);
  if (!isThere(video)) throw gone();
  return video;
}

const gone = (status = 410) => new Refusal(status, 'Видео больше нет на сервере.');

function storeSegments(server: Server, sender: string, bytes: Buffer): unknown {
  const { id, parts } = readSegments(bytes);
  const video = requireOwnVideo(server, sender, id);
  // The recipient has deleted it meanwhile, and the sender can't be told.
  if (video.state === 'delivered') {
    const uploaded = parts.map(({ part }) => part);
    return { ok: true, uploaded, contiguousSegments: 0, segmentCount: parts.length };
  }
  return keepSegments(server, TABLE, video, parts);
}

/** Drops the content. What stays answers late repeats. */
function endVideo({ sql, now }: Server, video: VideoRow, end: State): void {
  if (!isThere(video)) return;
  sql('DELETE FROM video_segments WHERE video = ?').run(video.video);
  sql('UPDATE videos SET state = ?, final_nonce = NULL, final_ciphertext = NULL, expires = ? WHERE video = ?').run(
    end,
    now() + RETENTION_MS,
    video.video,
  );
}
