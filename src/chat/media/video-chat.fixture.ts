/*
 * Joins a chat to a relay so that tests can stream videos between the two. The device supplies the
 * runtime that the chat asks for through `mediaV2`, the server turns the chat's calls into calls
 * on the relay's sender and receiver, and startVideoChat puts both into a new chat. Device and
 * server keep plain lists of what they were told, and have hooks and switches that a test may
 * change between steps.
 */
import { vi } from 'vitest';
import { raceAbort } from '@/basics/abort';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { findNativeModule } from '@/native/find-module';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { Friend } from '../personal/conversation/conversation.fixture';
import { newChat } from '../personal/conversation/conversation.fixture';
import type { MediaV2Runtime } from './runtime/native-runtime';
import { createRelay, type Relay, receiving, video } from './streaming/transfer.fixture';

/** A device that streams videos, and what its module was told. */
export function videoDevice(relay: Relay) {
  const { native } = receiving(relay);
  // Lives as long as the device, so what one chat remembered is still found by a chat started
  // later on the same device.
  const playable = new Map<string, string>();
  const film = () => video([1000, 2000, 3000]);
  const device = {
    /** The producer that was opened last. */
    film: film(),
    isRestarted: true,
    removed: [] as string[],
    released: [] as boolean[],
    // A test may replace it with a promise that it holds back or rejects, to stop a send just
    // before the sender key is given out.
    beforeKey: async () => {},
    // Awaited once for each call of `produce`, before its first step, and not between the later
    // ones.
    beforeStep: async () => {},
    runtime: {} as MediaV2Runtime,
  };
  const open = () => {
    device.film = film();
    // Taken out here so that this stream keeps its own producer when a later opening replaces
    // `device.film`.
    const { producer } = device.film;
    return {
      ...producer,
      async *produce(options: Parameters<typeof producer.produce>[0]) {
        await device.beforeStep();
        const steps = producer.produce(options);
        // Steps by hand because `for await` would drop the value that the inner generator returns
        // at its end, and the caller needs it.
        for (;;) {
          const step = await steps.next();
          if (step.done) return step.value;
          yield step.value;
        }
      },
    };
  };
  // These methods read `device` when they are called, so a hook or an `isRestarted` that a test
  // changes counts from the next call on.
  device.runtime = {
    canSend: true,
    adaptiveUploadBatches: true,
    fastReceiveReconcile: false,
    keys: {
      async installSenderKey() {
        await device.beforeKey();
        return 'sender key';
      },
      reopenSenderKey: async () => 'reopened key',
      installReceiverKey: async () => 'receiver key',
      // Notes only the `keep` flag: a test sees how many keys were released and in which way, but
      // not which ones.
      release: async (_handle, keep) => void device.released.push(keep),
    },
    receiver: native,
    pairWire: { upload: async () => {}, read: async () => relay.batchOf([]), discardBatch: async () => {} },
    secureWire: { upload: async () => {}, read: async () => relay.batchOf([]) },
    preparePicked: async () => open(),
    resumeOutgoing: async () => ({ mode: device.isRestarted ? 'restart' : 'resume', producer: open() }),
    resource: async ({ bytes }) => ({ uri: 'file:///video.mp4', bytes }),
    removeTransfer: async id => void device.removed.push(id),
    rememberPlayable: (id, uri) => void playable.set(id, uri),
    playableResource: id => (playable.has(id) ? { uri: playable.get(id)! } : undefined),
    forgetPlayable: id => void playable.delete(id),
  };
  // Whoever deletes the files of a message asks the module itself.
  Object.assign(findNativeModule<object>('ZidaZiver')!, {
    mediaV2RemoveTransfer: async (id: string) => void device.removed.push(id),
  });
  return device;
}

export type VideoDevice = ReturnType<typeof videoDevice>;

type Signalled = { signal: AbortSignal };

/** The server as a chat with `friend` uses it for videos. */
export function videoServer(friend: Friend, relay: Relay = createRelay()) {
  const { sender, receiver } = relay;
  // Lets each method pass just the fields it has. `never` fits every parameter type, so the
  // compiler doesn't check these requests.
  const request = (more: object) => more as never;
  const server = {
    relay,
    friend,
    /** Fails every question about a transfer with these, one after the other. */
    refusals: [] as number[],
    revoked: [] as string[],
    origin: 'https://rivu.test',
    pairScope: { peer: friend.key },
    startMediaV2: (_peer: string, _id: string, _room: object, box: SealedBox) => sender.start(request({ box })),
    recoverMediaV2: () => sender.recover!(request({})),
    // The signal is raced against the upload but not given to the relay, so an aborted call may
    // still have delivered its segments.
    putMediaV2OpaqueSegments: (_peer: string, _id: string, segments: object[], _upload: object, more: Signalled) =>
      raceAbort(sender.upload(request({ segments })), more.signal, 'The network let go'),
    finalizeMediaV2: (_peer: string, _id: string, totals: object, box: SealedBox) =>
      sender.finalize(request({ ...totals, box })),
    cancelMediaV2: () => sender.cancel(request({})),
    acknowledgeMediaV2Header: () => receiver.acknowledgeHeader(request({})),
    // Each call takes one status from the front of `refusals`: with [404, 500] two questions fail
    // and the third reaches the relay.
    async mediaV2Status(_peer: string, _id: string, { after = -1 } = {}) {
      const status = server.refusals.shift();
      if (status) throw new ServerRequestError('Передача не найдена.', status);
      return receiver.status(request({ after }));
    },
    mediaV2OpaqueSegments: (
      _peer: string,
      _id: string,
      indices: number[],
      _read: object,
      _drop: object,
      more: object,
    ) => receiver.read(request({ indices, ...more })),
    ack: () => receiver.acknowledge(request({})),
    send: vi.fn(async () => {}),
    revokePendingPersonal: async (_peer: string, id: string) => void server.revoked.push(id),
    revokeFiles: async (ids: string[]) => void server.revoked.push(...ids),
    close() {},
  };
  return server;
}

export type VideoServer = ReturnType<typeof videoServer>;

/** Starts the app on the present device, with the chat connected. */
export async function startVideoChat(server: VideoServer, device: VideoDevice) {
  const started = await newChat(server.friend, { mediaV2: () => device.runtime });
  await started.chat.load();
  // Set after `load`, so the loading itself doesn't reach this server. The cast is needed because
  // the object has only some of the client's methods.
  started.chat.server = server as unknown as ServerClient;
  return started;
}
