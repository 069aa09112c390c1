/*
 * Lets a share sheet send into one chat through the same coordinator as the app, with everything
 * outside that chat closed off. The host offers the engine and the server, and `shareCoordinator`
 * wraps both so that each engine call is checked against the owner, instance and room in the
 * `SharePlace`. Requests to the server go through `askRelay`, which names the chat along with the
 * path. Steps that the sheet must not take are filled with functions that fail.
 */
import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { QueuedOutboxJob, SecureOperation } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { SecureConversationCoordinator } from '@/secure/protocol/coordinator/coordinator';
import type { SecureEngineResult } from '@/secure/protocol/engine/bridge';
import { type SecureShareJob, type SecureShareSelection, type SecureShareTarget, secureShareSelection } from './job';

/** The engine's status with the one chat that something is shared into. */
export type SecureShareStatus = SecureMessagingStatus & { readonly fence?: { readonly room: string } };

/**
 * The share sheet: it runs beside the app, and reaches the engine and the server for the chosen chat alone. All but `active` is
 * asynchronous.
 */
export type SecureShareHost = {
  /** Fails once the share may no longer go on. */
  active(): void;
  /**
   * May be missing. `shareSecureStatus` turns that into null, the same as a status that isn't
   * there.
   */
  secureStatus?(selection: SecureShareSelection): Promise<SecureShareStatus | null>;
  secureExecute(
    selection: SecureShareSelection,
    revision: number,
    operation: SecureOperation,
    position?: { room: string; seq: number },
  ): Promise<SecureEngineResult>;
  securePending(selection: SecureShareSelection): Promise<QueuedOutboxJob[]>;
  secureAck(selection: SecureShareSelection, queueId: string): Promise<void>;
  secureAdvanceCursor(selection: SecureShareSelection, from: number, through: number): Promise<unknown>;
  request(path: string, body?: object, chat?: SecureShareSelection | SecureShareTarget): Promise<unknown>;
  /** In hex. */
  random(bytes: number): Promise<string>;
  /**
   * Gets the complete job, not a change to it.
   */
  persist(job: SecureShareJob): Promise<void>;
  /** The sealed part that was kept; keeps `sealed` when it is given. */
  part(jobId: string, index: number, sealed?: SealedBox): Promise<SealedBox | undefined>;
  /** In base64. */
  readPart(fileId: string, index: number): Promise<string>;
  seal(
    value: unknown,
    options: { readonly key: string; readonly secureJob: string; readonly target: SecureShareSelection },
  ): Promise<SealedBox>;
};

/** What a share is bound to. */
export type SharePlace = Pick<SecureShareJob, 'owner' | 'instance' | 'room' | 'target'>;

const RELAY = '/api/secure-messaging/v3/';
const PREPARING = 'This protected chat is still being prepared. The content has not been sent.';
const CHANGED = 'Sharing protection changed';

export function preparing(): Error {
  return new Error(PREPARING);
}

export async function shareSecureStatus(
  host: SecureShareHost,
  owner: string,
  target: SecureShareTarget,
): Promise<SecureShareStatus | null> {
  return (await host.secureStatus?.(secureShareSelection(owner, target))) ?? null;
}

/** One request of the relay, for the chat of the share. */
export function askRelay(host: SecureShareHost, { owner, target }: SharePlace, path: string, body?: object) {
  return host.request(RELAY + path, body, secureShareSelection(owner, target));
}

/**
 * Sends for one room, and leaves all else to the app: what comes in waits in the engine, and whatever needs a decision fails.
 */
export function shareCoordinator(host: SecureShareHost, place: SharePlace): SecureConversationCoordinator {
  // Fixed when the coordinator is made. If the engine gets another instance or the chat another
  // room, this coordinator fails, and a new one is needed.
  const { instance, room, target } = place;
  const selection = secureShareSelection(place.owner, target);
  const ask = (path: string, body?: object) => askRelay(host, place, path, body);
  // The values go into the path itself: `rooms` with device 7 and room r becomes
  // `rooms?device=7&room=r`. URLSearchParams escapes them.
  const get = (path: string, query: Record<string, string>) => ask(`${path}?${new URLSearchParams(query)}`);
  // Gives a function that fails when it is called, not when the coordinator is built. Being async,
  // it rejects instead of throwing at once, as its callers expect of a promise.
  const refuse = (message: string) => async () => {
    throw new Error(message);
  };
  const bound = (isSound: boolean) => {
    // Comes first, so a share that has ended is reported as such and not as an invalid action.
    host.active();
    if (!isSound) throw new Error('Invalid sharing action');
  };
  const isOwn = (owner: string, of: string) => owner === place.owner && of === instance;

  async function pending(owner: string, of: string, isReceived?: boolean): Promise<never[]> {
    // Asking for the received queue fails here, as `securePending` has no way to tell the two
    // queues apart.
    bound(isOwn(owner, of) && !isReceived);
    return (await host.securePending(selection)) as never[];
  }
  return new SecureConversationCoordinator(
    place.owner,
    {
      async status(owner) {
        host.active();
        if (owner !== place.owner) throw new Error('Sharing account changed');
        const status = await shareSecureStatus(host, owner, target);
        // A missing status ends here too, since undefined never equals the instance. The check
        // runs at each status, so a change in the middle of a share is noticed at the next one.
        if (status?.instance !== instance || status.fence?.room !== room) throw new Error(CHANGED);
        return status;
      },
      async execute(owner, of, revision, operation, trust, position, guard) {
        // `secureExecute` has no place for a trust or a guard. A call that brings one fails, so
        // neither is dropped unnoticed.
        bound(isOwn(owner, of) && !trust && !guard);
        return host.secureExecute(selection, revision, operation, position);
      },
      pending,
      // Without a disposition the entry counts as published, the one outcome that can be passed on
      // from here.
      async acknowledge(owner, of, queueId, isReceived, disposition = 'published') {
        bound(isOwn(owner, of) && !isReceived && disposition === 'published');
        await host.secureAck(selection, queueId);
      },
      async advanceCursor(owner, of, conversation, from, through) {
        // The host is given the chat and not the room, so a cursor meant for another room has to
        // be stopped here.
        bound(isOwn(owner, of) && conversation === room);
        return host.secureAdvanceCursor(selection, from, through);
      },
      beginInstance: refuse(PREPARING),
      acknowledgeRecoveryArchive: refuse('Open Rivu to recover a saved send'),
      cancelRecovery: refuse('Open Rivu to recover a saved send'),
    },
    {
      // Asks for the room of the share by name and not for all rooms of the device.
      rooms: device => get('rooms', { device, room }),
      // The position is made a string because the query takes strings; 0 is sent as "0" and not
      // left out.
      stream: (conversation, device, after) => get('stream', { room: conversation, device, after: `${after}` }),
      acknowledge: (conversation, device, seq) => ask('ack', { room: conversation, device, seq }),
      create: genesis => ask('create', { genesis }),
      append: request => ask('append', request),
      prepareMigration: refuse(PREPARING),
      activateMigration: refuse(PREPARING),
      register: refuse(PREPARING),
      publishPackages: refuse('Open Rivu to prepare device keys'),
      claimPackages: refuse('Open Rivu to prepare device keys'),
    },
    { defer: true, save: refuse('Share cannot export incoming plaintext') },
  );
}
