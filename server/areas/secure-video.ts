import type { UnknownRecord } from '@/basics/record-checks';
import { invalid, readBox, readId, readInteger, readKey, readQueryInteger, readQueryIntegers } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, LongReply, Reply, type Request, type Route, type Server } from '../ground/server';
import { idTaken, RETENTION_MS, tooMuchWaiting } from '../records/inbox';
import type { Person } from '../records/people';
import { DEVICES_OF_OWNER, requireDevice } from '../records/secure-devices';
import { requireAddressed, requireStay } from '../records/secure-rooms';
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
  writeSegments,
} from '../records/video-segments';
import { SECURE_PREFIX } from './secure-devices';

interface SecureVideo extends StreamedVideo {
  readonly room: string;
  readonly device: string;
  readonly epoch: number;
  readonly policy_digest: string;
  /** Up to where the room's log was when the video began. */
  readonly seq: number;
}

const TABLE = 'secure_video_segments';
const PREFIX = `${SECURE_PREFIX}media-v2/`;

/** Videos of secure rooms that are fetched while they are still being encoded. Their headers travel as messages. */
export const secureVideo: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS secure_videos (
      video INTEGER PRIMARY KEY,
      room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
      device TEXT NOT NULL,
      id TEXT NOT NULL,
      state TEXT NOT NULL DEFAULT 'open',
      epoch INTEGER NOT NULL,
      policy_digest TEXT NOT NULL,
      seq INTEGER NOT NULL,
      source_bytes INTEGER NOT NULL,
      reserved_bytes INTEGER NOT NULL,
      max_segments INTEGER NOT NULL,
      actual_bytes INTEGER,
      actual_segments INTEGER,
      final_nonce BLOB,
      final_ciphertext BLOB,
      expires INTEGER NOT NULL,
      UNIQUE (room, device, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS secure_videos_by_device ON secure_videos (device);
    CREATE INDEX IF NOT EXISTS secure_videos_by_expiry ON secure_videos (expires);
    CREATE TABLE IF NOT EXISTS secure_video_takers (
      video INTEGER NOT NULL REFERENCES secure_videos ON DELETE CASCADE,
      device TEXT NOT NULL,
      PRIMARY KEY (video, device)
    ) STRICT, WITHOUT ROWID;
    ${segmentTable(TABLE, 'secure_videos')}`,
  expiring: ['secure_videos'],
  open: server => ({ routes: server.settings.hasSecureRelay ? videoRoutes(server) : {} }),
};

function videoRoutes(server: Server): Record<string, Route> {
  const { sql } = server;

  const findVideo = (room: string, device: string, id: string) =>
    sql<SecureVideo>('SELECT * FROM secure_videos WHERE room = ? AND device = ? AND id = ?').get(room, device, id);

  /** The video that a device of the caller sends. */
  const requireOwn = (caller: Person, address: UnknownRecord): SecureVideo => {
    const { device } = requireDevice(server, caller, address.device);
    const video = findVideo(readKey(address.room), device, readId(address.id));
    if (!video) throw gone(404);
    if (video.state === 'withdrawn') throw gone();
    return video;
  };

  /** One that a device of the caller may watch: it belonged to the room when the video began. */
  const requireSeen = (caller: Person, query: URLSearchParams): { video: SecureVideo; reader: string } => {
    const reader = requireDevice(server, caller, query.get('device')).device;
    const room = readKey(query.get('room'));
    const { leftSeq } = requireStay(server, room, reader);
    const video = findVideo(room, readId(query.get('sender')), readId(query.get('id')));
    if (!video || (leftSeq !== null && video.seq >= leftSeq)) throw gone(404);
    if (video.state === 'withdrawn') throw gone();
    return { video, reader };
  };

  const present = (video: SecureVideo, first = 0): object => ({
    ...statusReply(server, TABLE, video, first, false),
    room: video.room,
    senderDevice: video.device,
    epoch: video.epoch,
    policyDigest: video.policy_digest,
  });

  const startReply = (video: SecureVideo): object =>
    video.state === 'delivered'
      ? { delivered: true, protocol: 2, segmentBatch: SEGMENTS_OFFER, uploaded: [] }
      : { ...present(video), uploaded: storedSegments(server, TABLE, video) };

  function startVideo(caller: Person, body: Request['body'], mayBegin: boolean): object {
    if (body.protocol !== 2 || body.mediaKind !== 'video') throw invalid();
    const { device } = requireDevice(server, caller, body.device);
    const [room, id] = [readKey(body.room), readId(body.id)];
    const sourceBytes = readInteger(body.sourceBytes, 1, LARGEST_SOURCE);
    const reservedBytes = readInteger(body.reservedBytes, 1, LARGEST_VIDEO);
    const maxSegments = readInteger(body.maxSegments, 2, MOST_SEGMENTS);
    const held = findVideo(room, device, id);
    if (held) {
      const isSame =
        held.source_bytes === sourceBytes &&
        held.reserved_bytes === reservedBytes &&
        held.max_segments === maxSegments &&
        held.policy_digest === body.policyDigest &&
        held.epoch === body.epoch;
      if (!isSame) throw idTaken();
      if (held.state === 'withdrawn') throw gone();
      return startReply(held);
    }
    if (!mayBegin) throw gone(404);
    const { lastSeq } = requireAddressed(server, room, device, body);
    const waiting = sql<{ bytes: number }>(
      `SELECT total(reserved_bytes) AS bytes FROM secure_videos
       WHERE device IN (${DEVICES_OF_OWNER}) AND state IN ('open', 'final')`,
    ).get(device)!;
    if (waiting.bytes + reservedBytes > MOST_WAITING_BYTES) throw tooMuchWaiting();
    sql(
      `INSERT INTO secure_videos
         (room, device, id, epoch, policy_digest, seq, source_bytes, reserved_bytes, max_segments, expires)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      ...[room, device, id, body.epoch, body.policyDigest, lastSeq],
      ...[sourceBytes, reservedBytes, maxSegments, server.now() + RETENTION_MS],
    );
    return startReply(findVideo(room, device, id)!);
  }

  /** Drops the content. What stays answers late repeats. */
  const end = ({ video }: SecureVideo, state: 'delivered' | 'withdrawn') => {
    sql(`DELETE FROM ${TABLE} WHERE video = ?`).run(video);
    sql('UPDATE secure_videos SET state = ?, final_nonce = NULL, final_ciphertext = NULL WHERE video = ?').run(
      state,
      video,
    );
  };

  return {
    [`POST ${PREFIX}start`]: forPeople(({ body }, caller) => startVideo(caller, body, true)),
    [`POST ${PREFIX}recover`]: forPeople(({ body }, caller) => startVideo(caller, body, false)),

    [`POST ${PREFIX}segments`]: forPeople(
      ({ bytes, query }, caller) => {
        if (!bytes) throw invalid();
        const { id, parts } = readSegments(bytes);
        const video = requireOwn(caller, Object.fromEntries(query));
        if (video.id !== id) throw invalid();
        return keepSegments(server, TABLE, video, parts);
      },
      { binary: new Map([[SEGMENTS_TYPE, SEGMENTS_OFFER.maxBodyBytes]]) },
    ),

    [`POST ${PREFIX}finalize`]: forPeople(({ body }, caller) => {
      const video = requireOwn(caller, body);
      const actualBytes = readInteger(body.actualBytes, 1, video.reserved_bytes);
      const actualSegments = readInteger(body.actualSegments, 1, video.max_segments);
      const { nonce, ciphertext } = readBox(body, LONGEST_HEADER);
      if (video.state === 'open') {
        const { count, contiguous } = storedOf(server, TABLE, video);
        if (count !== actualSegments || contiguous !== count) throw notThere(409);
        sql(
          `UPDATE secure_videos SET state = 'final', actual_bytes = ?, actual_segments = ?, final_nonce = ?,
             final_ciphertext = ? WHERE video = ?`,
        ).run(actualBytes, actualSegments, nonce, ciphertext, video.video);
      }
      return { ok: true, ready: true };
    }),

    [`POST ${PREFIX}cancel`]: forPeople(({ body }, caller) => {
      const { device } = requireDevice(server, caller, body.device);
      const video = findVideo(readKey(body.room), device, readId(body.id));
      if (!video) throw gone(404);
      if (video.state !== 'delivered') end(video, 'withdrawn');
      return { ok: true, cancelled: true };
    }),

    [`GET ${PREFIX}status`]: forPeople(({ query }, caller) => {
      const { video } = requireSeen(caller, query);
      if (video.state === 'delivered') throw gone();
      const after = query.get('after');
      return present(video, after === null || after === '-1' ? 0 : readQueryInteger(after, MOST_SEGMENTS) + 1);
    }),

    [`GET ${PREFIX}segments`]: forPeople(({ query }, caller) => {
      const { video } = requireSeen(caller, query);
      const asked = readQueryIntegers(query.get('segments'), MOST_SEGMENTS - 1, SEGMENTS_OFFER.maxSegments);
      const frame = writeSegments(
        video.id,
        asked.map(segment => loadSegment(server, TABLE, video, segment)),
      );
      if (frame.length > SEGMENTS_OFFER.maxBodyBytes) throw invalid();
      return new Reply(200, frame, SEGMENTS_TYPE);
    }),

    [`GET ${PREFIX}download`]: forPeople(({ query }, caller) => {
      const { video } = requireSeen(caller, query);
      const from = readQueryInteger(query.get('from'), MOST_SEGMENTS - 1);
      if (video.state !== 'final') throw notThere();
      const bytes = downloadBytes(server, TABLE, video, from);
      return new LongReply(DOWNLOAD_TYPE, bytes, segmentFrames(server, TABLE, video, from));
    }),

    [`POST ${PREFIX}ack`]: forPeople(({ body }, caller) => {
      const address = ['room', 'device', 'sender', 'id'].map(name => [name, String(body[name])]);
      const { video, reader } = requireSeen(caller, new URLSearchParams(address));
      if (video.state !== 'delivered') {
        sql('INSERT OR IGNORE INTO secure_video_takers VALUES (?, ?)').run(video.video, reader);
      }
      // Whoever came later, or has left, has no part in it.
      const missing = sql(
        `SELECT 1 FROM secure_stays WHERE room = ? AND device <> ? AND left_seq IS NULL AND joined_seq <= ?
         AND device NOT IN (SELECT device FROM secure_video_takers WHERE video = ?) LIMIT 1`,
      ).get(video.room, video.device, video.seq, video.video);
      if (!missing && video.state === 'final') end(video, 'delivered');
      return { ok: true, complete: true };
    }),
  };
}

const gone = (status = 410) => new Refusal(status, 'Видео больше нет на сервере.');
