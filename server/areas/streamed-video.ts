/*
 * Takes a sealed video from its sender in segments and lets the recipient fetch those that have
 * arrived before the rest is there. A start stores the video's row and posts its header to the
 * recipient's inbox; segments and a finalize request follow, while the recipient asks for status,
 * segments or the download. The row and the inbox envelope have states of their own, and both
 * decide whether a video is new, withdrawn or delivered. The lookups hide a video once its sender
 * and recipient are no longer paired.
 */
import { requireSenderRoom } from '../ground/disk-room';
import { type BoxBytes, readBox, readId, readKey } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import { clearsContent, endsWithEnvelope } from '../records/envelope-content';
import { dropUnwanted, envelopeState, idTaken, postEnvelope, WAITING_MS, withdrawEnvelope } from '../records/inbox';
import { hasBlocked, isPaired, requirePair } from '../records/pairs';
import {
  downloadReply,
  endVideo,
  finishVideo,
  firstWanted,
  goneVideo,
  hasSize,
  heldSegments,
  isThere,
  readVideoSize,
  requireProtocol,
  segmentsReply,
  TAKES_SEGMENTS,
  takeSegments,
  VIDEO_COLUMNS,
  type VideoSize,
} from '../records/streamed-videos';
import {
  LARGEST_SOURCE,
  LARGEST_VIDEO,
  LONGEST_HEADER,
  SEGMENTS_OFFER,
  type StreamedVideo,
  segmentTable,
  statusReply,
  storedSegments,
  WITH_SIZES,
} from '../records/video-segments';

/**
 * Handed to the shared video functions, so that they work on this area's tables.
 */
const TABLES = { videos: 'videos', segments: 'video_segments' } as const;

/** Longer than the message that announces it. */
const VIDEO_MS = WAITING_MS + 86_400_000;

/**
 * The header itself isn't kept in the row: its digest is enough to recognise a repeated start.
 */
type VideoRow = StreamedVideo & {
  readonly sender: string;
  readonly recipient: string;
  readonly header_digest: string;
};

/** Videos that are fetched while their sender is still encoding them: a sealed header, sealed segments, a sealed end. */
export const streamedVideo: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS video_takers (
      person TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE
    ) STRICT, WITHOUT ROWID;
    CREATE TABLE IF NOT EXISTS videos (
      ${VIDEO_COLUMNS},
      sender TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      header_digest TEXT NOT NULL,
      UNIQUE (sender, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS videos_by_recipient ON videos (recipient);
    CREATE INDEX IF NOT EXISTS open_videos ON videos (expires) WHERE state IN ('open', 'final');
    CREATE INDEX IF NOT EXISTS videos_by_expiry ON videos (expires);
    ${segmentTable(TABLES.segments, TABLES.videos)}`,
  expiring: ['videos'],
  holdings: [{ table: TABLES.videos, owner: video => `${video}.sender`, ...heldSegments(TABLES.segments) }],
  open(server) {
    const { sql } = server;

    return {
      routes: {
        'POST /api/media-v2/protocol': forPeople(({ body }, caller) => {
          requireProtocol(body);
          // `start` looks for this row before it accepts a video for this person. A repeated
          // announcement changes nothing.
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
          // The pair is checked before the recipient's support for the protocol, so a caller who
          // isn't paired doesn't learn about the latter.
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
          // Unlike a start, this creates no row and posts no envelope, and a video without a
          // record is an error here and not a delivered one.
          const video = requireOwnVideo(server, caller.key, start.id);
          if (!isSameVideo(video, start)) throw idTaken();
          return startReply(server, video);
        }),

        'POST /api/media-v2/segments': forPeople(
          ({ bytes }, caller) => takeSegments(server, TABLES, bytes, id => requireOwnVideo(server, caller.key, id)),
          TAKES_SEGMENTS,
        ),

        'POST /api/media-v2/finalize': forPeople(({ body }, caller) => {
          const video = requireOwnVideo(server, caller.key, readId(body.id));
          const reply = finishVideo(server, TABLES, video, body);
          dropUnwanted(server, video.recipient, caller.key, video.id);
          return reply;
        }),

        // Nobody knows whether the answer arrives: the same again is fine.
        'POST /api/media-v2/cancel': forPeople(({ body }, caller) => {
          requireProtocol(body);
          // `findVideo` also returns a withdrawn video, which `requireOwnVideo` would refuse, so a
          // repeated cancel succeeds.
          const video = findVideo(server, caller.key, readId(body.id));
          if (!video) throw goneVideo(404);
          // Cancelling works through the envelope; the video's own end is tied to it in `after`
          // below. A delivered video is left alone, though the answer is the same.
          if (video.state !== 'delivered') withdrawEnvelope(server, video.recipient, caller.key, video.id);
          return { ok: true, cancelled: true };
        }),

        // Nobody is woken from outside, so there are no wakes to end.
        'POST /api/media-v2/header-ack': forPeople(({ body }) => {
          requireProtocol(body);
          // The values are read just to refuse malformed ones; nothing is stored.
          readKey(body.sender);
          readId(body.id);
          return OK;
        }),

        'GET /api/media-v2/status': forPeople(({ query, headers }, caller) => {
          const video = findVideo(server, readKey(query.get('sender')), readId(query.get('id')));
          // Both sides may ask. Anyone else gets the same answer as for a video that doesn't
          // exist.
          if (!video || (video.recipient !== caller.key && video.sender !== caller.key)) throw goneVideo(404);
          // Comes after the check of the caller, so only the two sides learn that there was a
          // video.
          if (!isThere(video)) throw goneVideo();
          // Sizes are added only for clients that name this type in their Accept header.
          const withSizes = headers.accept?.includes(WITH_SIZES) === true;
          return statusReply(server, TABLES.segments, video, firstWanted(query), withSizes);
        }),

        'GET /api/media-v2/segments': forPeople(({ query }, caller) =>
          segmentsReply(server, TABLES, requireReceivedVideo(server, caller.key, query), query),
        ),

        'GET /api/media-v2/download': forPeople(({ query }, caller) =>
          downloadReply(server, TABLES, requireReceivedVideo(server, caller.key, query), query),
        ),
      },

      after: endsWithEnvelope(server, findVideo, (_, video, end) => endVideo(server, TABLES, video, end)),
      clear: clearsContent(server, TABLES.videos),
    };
  },
};

/**
 * What a start declares about a video, and what a repeated start or a recovery must declare again.
 */
type Start = VideoSize & {
  readonly recipient: string;
  readonly id: string;
  readonly header: BoxBytes;
};

/**
 * Shared by start and recover, so both check a request by the same rules before it is compared
 * with the stored row.
 */
function readStart({ body }: Request): Start {
  return {
    ...readVideoSize(body),
    recipient: readKey(body.recipient),
    id: readId(body.id),
    header: readBox(body, LONGEST_HEADER),
  };
}

/**
 * Covers nonce and ciphertext, so a header that was sealed anew counts as a different one.
 */
const headerDigest = ({ header }: Start) => digest(header.nonce, header.ciphertext);

/**
 * Sender and id aren't compared, because the row was found by them.
 */
function isSameVideo(video: VideoRow, start: Start): boolean {
  return video.recipient === start.recipient && hasSize(video, start) && video.header_digest === headerDigest(start);
}

/**
 * Can be repeated: the first call makes the row and later ones extend it, and both get the list of
 * segments that are already stored.
 */
function startVideo(server: Server, sender: string, start: Start): unknown {
  const { sql } = server;
  const { recipient, id, header } = start;
  let video = findVideo(server, sender, id);
  const envelope = envelopeState(server, recipient, sender, id);
  // Either record is enough to refuse: a withdrawn video must not come back, even if its row is
  // gone and only the envelope tells of it.
  if (video?.state === 'withdrawn' || envelope === 'withdrawn') throw goneVideo();
  if (video && !isSameVideo(video, start)) throw idTaken();
  // No row but a taken envelope means that the recipient already has the message. Nothing is
  // stored then, and `startReply` answers that it is delivered.
  if (!video && envelope !== 'taken') {
    requireSenderRoom(server, sender, start.reservedBytes);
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
    // Read again for the columns that the insert didn't set here, such as the key `video`.
    video = findVideo(server, sender, id);
  }
  if (video && isThere(video)) {
    // Each repeated start moves the expiry on. It happens before the envelope is posted, so
    // whoever receives the header finds a video that outlasts it by a day.
    sql('UPDATE videos SET expires = ? WHERE video = ?').run(server.now() + VIDEO_MS, video.video);
    // The sender isn't told of a block.
    if (!hasBlocked(server, recipient, sender)) {
      postEnvelope(server, { recipient, sender, id, kind: 'message', box: header });
    }
  }
  return startReply(server, video);
}

/** Without a record the recipient has had the video for long. What one device deletes halfway goes on for the others. */
function startReply(server: Server, video: VideoRow | undefined): unknown {
  // A taken envelope alone doesn't mean delivered: while the video is still open, the recipient
  // may have its header and wait for segments. It counts once the video is final.
  const reply = { protocol: 2, segmentBatch: SEGMENTS_OFFER };
  const isDelivered =
    !video ||
    !isThere(video) ||
    (video.state === 'final' && envelopeState(server, video.recipient, video.sender, video.id) === 'taken');
  if (isDelivered) return { ...reply, delivered: true, uploaded: [] };
  // Lets the sender skip the segments that have already arrived.
  const uploaded = storedSegments(server, TABLES.segments, video);
  return { ...reply, delivered: false, state: video.state, uploaded };
}

/** Nothing is left for those who have parted. */
function findVideo(server: Server, sender: string, id: string): VideoRow | undefined {
  // Owner and id are unique together, so one row at most matches. When the pair has ended, callers
  // get the same result as for an unknown id.
  const video = server.sql<VideoRow>('SELECT * FROM videos WHERE sender = ? AND id = ?').get(sender, id);
  return video && isPaired(server, sender, video.recipient) ? video : undefined;
}

/**
 * Refuses withdrawn videos only. A delivered one passes, so the sender's late requests still reach
 * the functions that answer them.
 */
function requireOwnVideo(server: Server, sender: string, id: string): VideoRow {
  const video = findVideo(server, sender, id);
  if (!video) throw goneVideo(404);
  if (video.state === 'withdrawn') throw goneVideo();
  return video;
}

function requireReceivedVideo(server: Server, recipient: string, query: URLSearchParams): VideoRow {
  const video = findVideo(server, readKey(query.get('sender')), readId(query.get('id')));
  // Covers a missing video too: its recipient is undefined and equals no caller.
  if (video?.recipient !== recipient) throw goneVideo(404);
  if (!isThere(video)) throw goneVideo();
  return video;
}
