/*
 * Gives the client its requests to the secure messaging relay, all below one path prefix. There
 * are three ways in: methods with fixed routes, `secureMessagingRequest` for callers that bring a
 * path from the permitted set, and `secureMessagingRelay`, which bundles the calls for a
 * coordinator. Most replies are returned unread; the exceptions are the room directory, which is
 * checked page by page, and the migration status, which must prove a room ready before it is
 * created for the first time. What the directory learns about the server is kept on the client and
 * shared by later calls.
 */
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { encodeFilePartBinary } from '@/core/formats/file-part-batch';
import type { RequestBody } from '../client/request';
import type { ServerClient } from '../client/server-client';
import { readRoomDirectory, type SecureRoomDirectory } from './secure-room-directory';

/** The founding record of a room, as far as the relay's road to it depends on it. */
export type SecureGenesisRecord = {
  /**
   * Sent as the `device` when the migration status is asked for.
   */
  readonly creator: unknown;
  readonly context: unknown;
  /**
   * The room that the migration status must name; a proof for another room is refused.
   */
  readonly policy: { readonly conversation: string };
  /** There when the room is created again. */
  readonly attempt?: { readonly id: string };
};

/**
 * The names in ROUTES leave this prefix out, so a path has to lose it before it is looked up.
 */
const PREFIX = '/api/secure-messaging/v3/';

/** What secure media and their recovery may send by its path alone. */
const ROUTES = new Set([
  'policy',
  'devices',
  'bind',
  'browser-bind',
  'revoke',
  'rooms',
  'stream',
  'create',
  'append',
  'ack',
  'bootstrap/challenge',
  'bootstrap/handover',
  'bootstrap/inbox',
  'bootstrap/ack',
  'migration/status',
  'migration/prepare',
  'migration/join',
  'key-packages/publish',
  'key-packages/status',
  'key-packages/claim',
  'recovery/invitation',
  'recovery/application',
  'recovery/cancel',
  'files/start',
  'files/part',
  'files/commit',
  'files/read',
  'files/status',
  'media-v2/start',
  'media-v2/recover',
  'media-v2/finalize',
  'media-v2/cancel',
  'media-v2/status',
  'media-v2/ack',
]);

/** Bodies and replies are the secure protocol's own records and pass unchanged: its parsers stand where they are used. */
export const secureRelayOperations = {
  secureMessagingPolicy(this: ServerClient): Promise<unknown> {
    return this.request(`${PREFIX}policy`);
  },

  /** Whether the profile may use ordinary chats. */
  ordinaryMessagingStatus(this: ServerClient): Promise<unknown> {
    // This route is not in ROUTES: `secureMessagingRequest` would refuse it.
    return this.request(`${PREFIX}migration/ordinary-status`);
  },

  secureMessagingBind(this: ServerClient, device: string, installation: string): Promise<unknown> {
    return this.request(`${PREFIX}bind`, { device, installation });
  },

  /** Ends a device of the profile for good. */
  secureMessagingRetire(this: ServerClient, device: string): Promise<unknown> {
    return this.request(`${PREFIX}revoke`, { device });
  },

  secureMessagingBrowserBind(this: ServerClient, device: string, subscriptionDigest: string): Promise<unknown> {
    return this.request(`${PREFIX}browser-bind`, { device, subscriptionDigest });
  },

  secureMessagingBootstrapChallenge(this: ServerClient, body: object, signal?: AbortSignal): Promise<unknown> {
    return this.request(`${PREFIX}bootstrap/challenge`, body, { signal });
  },

  secureMessagingBootstrapHandover(
    this: ServerClient,
    owner: string,
    nonce: string,
    box: unknown,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return this.request(`${PREFIX}bootstrap/handover`, { owner, nonce, box }, { signal });
  },

  /** The challenges and handovers that wait for a device. */
  secureMessagingBootstrapInbox(this: ServerClient, device: string, signal?: AbortSignal): Promise<unknown> {
    return this.request(`${PREFIX}bootstrap/inbox?${new URLSearchParams({ device })}`, undefined, { signal });
  },

  secureMessagingBootstrapAck(
    this: ServerClient,
    owner: string,
    nonce: string,
    stage: unknown,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return this.request(`${PREFIX}bootstrap/ack`, { owner, nonce, stage }, { signal });
  },

  // Status, prepare and join send the same three fields and differ in their route alone. The reply
  // is not judged here; `preparation` does that for the calls that depend on it.
  secureMessagingMigrationStatus(
    this: ServerClient,
    device: unknown,
    context: unknown,
    policy: unknown,
  ): Promise<unknown> {
    return this.request(`${PREFIX}migration/status`, { device, context, policy });
  },

  secureMessagingMigrationPrepare(
    this: ServerClient,
    device: unknown,
    context: unknown,
    policy: unknown,
  ): Promise<unknown> {
    return this.request(`${PREFIX}migration/prepare`, { device, context, policy });
  },

  secureMessagingMigrationJoin(
    this: ServerClient,
    device: unknown,
    context: unknown,
    policy: unknown,
  ): Promise<unknown> {
    return this.request(`${PREFIX}migration/join`, { device, context, policy });
  },

  // Sends a single part as a batch of one. The part's number travels inside the batch, while room,
  // device and id stand in the query.
  async secureFilePartBinary(
    this: ServerClient,
    room: string,
    device: string,
    id: string,
    part: number,
    { nonce, ciphertext }: SealedBox,
    signal?: AbortSignal,
  ): Promise<unknown> {
    // The encoder never sees the room or the device, so their form is checked here, before
    // anything is encoded or sent.
    if (!isHex(room, 64) || !isHex(device, 32)) throw invalidRoute();
    const batch = encodeFilePartBinary(id, [{ part, nonce, ciphertext }]);
    return this.request(`${PREFIX}files/part?${new URLSearchParams({ room, device, id })}`, batch, { signal });
  },

  /** The rooms of a device; with `room` only that one, and none when it isn't there. */
  secureRooms(this: ServerClient, device: string, room?: string): Promise<SecureRoomDirectory> {
    // The reader notes on this client whether the server can answer for a single room, so a search
    // that learns it spares the next one the detour.
    return readRoomDirectory(this, device, room);
  },

  /** For callers that bring their own path: it must be one of the relay's. */
  async secureMessagingRequest(
    this: ServerClient,
    path: string,
    body?: RequestBody,
    signal?: AbortSignal,
  ): Promise<unknown> {
    // Only the route is checked, but the whole path is sent: `files/status?room=1` is looked up as
    // `files/status` and keeps its query. `split` yields at least one piece, so the default merely
    // satisfies the type.
    const [route = ''] = path.split('?');
    // The prefix must be tested first, because `slice` cuts by length and would accept another
    // prefix that is just as long. The rest has to equal an entry exactly, so a trailing slash or
    // a `..` segment is refused.
    if (!route.startsWith(PREFIX) || !ROUTES.has(route.slice(PREFIX.length))) throw invalidRoute();
    // A start with a body takes the client's road for media starts; without a body it is an
    // ordinary request.
    if (body && route === `${PREFIX}files/start`) return this.mediaStartRequest(path, body, signal);
    return this.request(path, body, { signal });
  },

  /** The relay, as one device's coordinator of secure chats takes it. */
  secureMessagingRelay(this: ServerClient) {
    // Arrow functions keep the client as `this`, so the relay's methods still work when taken out
    // of their object, as in `const { roomHead } = client.secureMessagingRelay()`.
    const post = (route: string, body: object) => this.request(PREFIX + route, body);
    const get = (route: string, query: Record<string, string>) =>
      this.request(`${PREFIX}${route}?${new URLSearchParams(query)}`);
    /** The proof that the ordinary chat of a new room is ready to move. */
    const preparation = async ({ creator, context, policy }: SecureGenesisRecord, refusal: string) => {
      const status = await this.secureMessagingMigrationStatus(creator, context, policy);
      // The reply is unknown data, so every field is compared strictly: a `ready` of 1 does not
      // count as true, and the proof must be 64 hex digits. Only then may it go into a request.
      if (
        !isRecord(status) ||
        status.ready !== true ||
        status.room !== policy.conversation ||
        !isHex(status.prepared, 64)
      ) {
        // The caller chooses the text: `create` passes a sentence to read,
        // `prepareInvitationReplacement` a code.
        throw new Error(refusal);
      }
      return status.prepared;
    };

    return {
      prepareMigration: (device: unknown, context: unknown, policy: unknown) =>
        this.secureMessagingMigrationPrepare(device, context, policy),
      activateMigration: (device: unknown, context: unknown, policy: unknown) =>
        this.secureMessagingMigrationJoin(device, context, policy),
      migrationStatus: (device: unknown, context: unknown, policy: unknown) =>
        this.secureMessagingMigrationStatus(device, context, policy),
      publishPackages: (device: string, packages: readonly object[]) =>
        post('key-packages/publish', { device, packages }),
      packageStatus: (device: string) => post('key-packages/status', { device }),
      claimPackages: (body: object) => post('key-packages/claim', body),
      register: (card: object) => post('devices', card),
      devices: (account: string) => get('devices', { account }),
      async create(genesis: SecureGenesisRecord): Promise<unknown> {
        // A repeated creation names its attempt as the `replacement` and needs no proof, so the
        // migration status is not asked for.
        if (genesis.attempt) return post('create', { genesis, replacement: genesis.attempt.id });
        const refusal = 'Сначала завершите проверку старых очередей и переход чата на новую защиту.';
        // The proof is awaited while the body is being built: if it is refused, `create` is never
        // sent.
        return post('create', { genesis, preparation: await preparation(genesis, refusal) });
      },
      // Fetches a fresh proof every time; unlike in `create`, an `attempt` in the genesis does not
      // spare it.
      async prepareInvitationReplacement(genesis: SecureGenesisRecord, authorization: unknown): Promise<unknown> {
        const prepared = await preparation(genesis, 'SECURE_MIGRATION_NOT_PREPARED');
        return post('recovery/invitation', { genesis, preparation: prepared, authorization });
      },
      recoverApplication: (packet: unknown) => post('recovery/application', { packet }),
      cancelApplication: (authorization: unknown) => post('recovery/cancel', { authorization }),
      append: (body: UnknownRecord) => post('append', body),
      rooms: (device: string) => this.secureRooms(device),
      // The same directory, narrowed to one room: its `rooms` holds that entry or is empty.
      roomHead: (device: string, room: string) => this.secureRooms(device, room),
      // `get` takes its query values as strings, hence the conversion of the number.
      stream: (room: string, device: string, after: number) => get('stream', { room, device, after: String(after) }),
      acknowledge: (room: string, device: string, seq: number) => post('ack', { room, device, seq }),
    };
  },
};

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the caller, where the
 * compiler sees that the path ends.
 */
function invalidRoute(): Error {
  return new Error('INVALID_SECURE_ROUTE');
}
