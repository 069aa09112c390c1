/*
 * Takes videos into secure rooms segment by segment and serves them to the other devices there.
 * Start makes a row, segments are stored under it and finalize closes it; readers then
 * acknowledge, and once nobody who was there at the start is missing, a final video ends as
 * delivered. A cancel by the sending device, or the deletion of the message, ends it as withdrawn
 * instead. The sender's routes find the row through the caller's own device, the readers' routes
 * through the sender's id and the reader's stay in the room.
 */
import type { UnknownRecord } from '@/basics/record-checks';
import { requireSenderRoom } from '../ground/disk-room';
import { readId, readKey } from '../ground/fields';
import { type Area, type AreaWork, forPeople, type Request, type Server } from '../ground/server';
import { idTaken, RETENTION_MS } from '../records/inbox';
import type { Person } from '../records/people';
import { ownerOfDevice, requireDevice } from '../records/secure-devices';
import { requireAddressed, requireStay } from '../records/secure-rooms';
import {
  downloadReply,
  endVideo,
  finishVideo,
  firstWanted,
  goneVideo,
  hasSize,
  heldSegments,
  readVideoSize,
  segmentsReply,
  TAKES_SEGMENTS,
  takeSegments,
  VIDEO_COLUMNS,
} from '../records/streamed-videos';
import {
  SEGMENTS_OFFER,
  type StreamedVideo,
  segmentTable,
  statusReply,
  storedSegments,
} from '../records/video-segments';
import { SECURE_PREFIX } from './secure-devices';

type SecureVideo = StreamedVideo & {
  readonly room: string;
  readonly device: string;
  readonly epoch: number;
  readonly policy_digest: string;
  /** Up to where the room's log was when the video began. */
  readonly seq: number;
};

const TABLES = { videos: 'secure_videos', segments: 'secure_video_segments' } as const;
const PREFIX = `${SECURE_PREFIX}media-v2/`;

/** Videos of secure rooms that are fetched while they are still being encoded. Their headers travel as messages. */
export const secureVideo: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS secure_videos (
      ${VIDEO_COLUMNS},
      room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
      device TEXT NOT NULL,
      epoch INTEGER NOT NULL,
      policy_digest TEXT NOT NULL,
      seq INTEGER NOT NULL,
      UNIQUE (room, device, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS secure_videos_by_device ON secure_videos (device);
    CREATE INDEX IF NOT EXISTS secure_videos_by_expiry ON secure_videos (expires);
    CREATE TABLE IF NOT EXISTS secure_video_takers (
      video INTEGER NOT NULL REFERENCES secure_videos ON DELETE CASCADE,
      device TEXT NOT NULL,
      PRIMARY KEY (video, device)
    ) STRICT, WITHOUT ROWID;
    ${segmentTable(TABLES.segments, TABLES.videos)}`,
  expiring: ['secure_videos'],
  holdings: [{ table: TABLES.videos, owner: ownerOfDevice, ...heldSegments(TABLES.segments) }],
  open: server => (server.settings.hasSecureRelay ? openVideos(server) : { routes: {} }),
};

function openVideos(server: Server): AreaWork {
  const { sql } = server;

  const findVideo = (room: string, device: string, id: string) =>
    sql<SecureVideo>('SELECT * FROM secure_videos WHERE room = ? AND device = ? AND id = ?').get(room, device, id);

  /** The video that a device of the caller sends. */
  const requireOwn = (caller: Person, address: UnknownRecord): SecureVideo => {
    const { device } = requireDevice(server, caller, address.device);
    const video = findVideo(readKey(address.room), device, readId(address.id));
    if (!video) throw goneVideo(404);
    // Tells a video that was taken back from one that was never begun, which gets 404.
    if (video.state === 'withdrawn') throw goneVideo();
    return video;
  };

  /** One that a device of the caller may watch: it belonged to the room when the video began. */
  const requireSeen = (caller: Person, query: URLSearchParams): { video: SecureVideo; reader: string } => {
    const reader = requireDevice(server, caller, query.get('device')).device;
    const room = readKey(query.get('room'));
    const { leftSeq } = requireStay(server, room, reader);
    const video = findVideo(room, readId(query.get('sender')), readId(query.get('id')));
    // For a device that left at 12, a video begun at 11 is still there, and one begun at 12 is
    // answered like one that never was.
    if (!video || (leftSeq !== null && video.seq >= leftSeq)) throw goneVideo(404);
    if (video.state === 'withdrawn') throw goneVideo();
    return { video, reader };
  };

  const present = (video: SecureVideo, first = 0): object => ({
    ...statusReply(server, TABLES.segments, video, first, false),
    room: video.room,
    senderDevice: video.device,
    epoch: video.epoch,
    policyDigest: video.policy_digest,
  });

  // After delivery there is nothing left to send, so a repeated start is told so and the stored
  // segments aren't looked up.
  const startReply = (video: SecureVideo): object =>
    video.state === 'delivered'
      ? { delivered: true, protocol: 2, segmentBatch: SEGMENTS_OFFER, uploaded: [] }
      : { ...present(video), uploaded: storedSegments(server, TABLES.segments, video) };

  // Start and recover differ only in `mayBegin`: both take up a held video, but only start may
  // make one.
  function startVideo(caller: Person, body: Request['body'], mayBegin: boolean): object {
    const size = readVideoSize(body);
    const { device } = requireDevice(server, caller, body.device);
    const [room, id] = [readKey(body.room), readId(body.id)];
    const held = findVideo(room, device, id);
    if (held) {
      // A repeat must agree in size, policy digest and epoch. Under an id held with epoch 4, a
      // start with epoch 5 is refused as another video, even if the held one was withdrawn.
      const isSame = hasSize(held, size) && held.policy_digest === body.policyDigest && held.epoch === body.epoch;
      if (!isSame) throw idTaken();
      if (held.state === 'withdrawn') throw goneVideo();
      return startReply(held);
    }
    if (!mayBegin) throw goneVideo(404);
    const { lastSeq } = requireAddressed(server, room, device, body);
    // Room is asked for the reserved bytes, not for what has arrived, which is nothing yet.
    requireSenderRoom(server, caller.key, size.reservedBytes);
    sql(
      `INSERT INTO secure_videos
         (room, device, id, epoch, policy_digest, seq, source_bytes, reserved_bytes, max_segments, expires)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(
      ...[room, device, id, body.epoch, body.policyDigest, lastSeq],
      ...[size.sourceBytes, size.reservedBytes, size.maxSegments, server.now() + RETENTION_MS],
    );
    // Read back for the columns that the insert doesn't set, such as the state and the video
    // number.
    return startReply(findVideo(room, device, id)!);
  }

  // For uploaded segments takeSegments supplies the id; it is written after the query's fields and
  // so wins over an `id` there.
  const routes: AreaWork['routes'] = {
    [`POST ${PREFIX}start`]: forPeople(({ body }, caller) => startVideo(caller, body, true)),
    [`POST ${PREFIX}recover`]: forPeople(({ body }, caller) => startVideo(caller, body, false)),

    [`POST ${PREFIX}segments`]: forPeople(
      ({ bytes, query }, caller) =>
        takeSegments(server, TABLES, bytes, id => requireOwn(caller, { ...Object.fromEntries(query), id })),
      TAKES_SEGMENTS,
    ),
    [`POST ${PREFIX}finalize`]: forPeople(({ body }, caller) =>
      finishVideo(server, TABLES, requireOwn(caller, body), body),
    ),

    [`POST ${PREFIX}cancel`]: forPeople(({ body }, caller) => {
      const { device } = requireDevice(server, caller, body.device);
      // Doesn't go through requireOwn, which throws for a withdrawn video: a cancel sent twice
      // gets past the lookup both times.
      const video = findVideo(readKey(body.room), device, readId(body.id));
      if (!video) throw goneVideo(404);
      endVideo(server, TABLES, video, 'withdrawn');
      return { ok: true, cancelled: true };
    }),

    [`GET ${PREFIX}status`]: forPeople(({ query }, caller) => {
      const { video } = requireSeen(caller, query);
      if (video.state === 'delivered') throw goneVideo();
      return present(video, firstWanted(query));
    }),

    [`GET ${PREFIX}segments`]: forPeople(({ query }, caller) =>
      segmentsReply(server, TABLES, requireSeen(caller, query).video, query),
    ),
    [`GET ${PREFIX}download`]: forPeople(({ query }, caller) =>
      downloadReply(server, TABLES, requireSeen(caller, query).video, query),
    ),

    [`POST ${PREFIX}ack`]: forPeople(({ body }, caller) => {
      // Brought into the form of a query so that ack passes the same requireSeen as the reading
      // routes. A missing field becomes the text `undefined`.
      const address = ['room', 'device', 'sender', 'id'].map(name => [name, String(body[name])]);
      const { video, reader } = requireSeen(caller, new URLSearchParams(address));
      if (video.state !== 'delivered') {
        // OR IGNORE lets a device acknowledge twice and count once.
        sql('INSERT OR IGNORE INTO secure_video_takers VALUES (?, ?)').run(video.video, reader);
      }
      // Whoever came later, or has left, has no part in it.
      const missing = sql(
        `SELECT 1 FROM secure_stays WHERE room = ? AND device <> ? AND left_seq IS NULL AND joined_seq <= ?
         AND device NOT IN (SELECT device FROM secure_video_takers WHERE video = ?) LIMIT 1`,
      ).get(video.room, video.device, video.seq, video.video);
      // An ack before finalize is noted but doesn't end the video, even if nobody is missing.
      if (!missing && video.state === 'final') endVideo(server, TABLES, video, 'delivered');
      return { ok: true, complete: true };
    }),
  };

  /** The sender deletes the message of a video, or takes it back. */
  const withdraw = (sender: string, id: string) => {
    const own = sql<SecureVideo>(
      'SELECT * FROM secure_videos WHERE id = ? AND device IN (SELECT device FROM secure_devices WHERE person = ?)',
    );
    // An id is unique only within a room and device, so one person may have several videos under
    // it, and all of them end.
    for (const video of own.all(id, sender)) endVideo(server, TABLES, video, 'withdrawn');
  };
  return { routes, after: { withdrawn: (_recipient, sender, id) => withdraw(sender, id), revoked: withdraw } };
}
