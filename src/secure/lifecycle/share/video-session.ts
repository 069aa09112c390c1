/*
 * Opens a session that binds a growing video to one peer, one device and one checkpoint. The
 * checkpoint is taken once at the start, and each request or publication compares the present
 * state with it before and after its work. The first difference makes the call fail. Whoever
 * receives the session has to close it, which closes the coordinator behind it.
 */
import { throwIfAborted } from '@/basics/abort';
import { isHex } from '@/basics/record-checks';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { preparing, type SecureShareHost, type SecureShareStatus, shareCoordinator, shareSecureStatus } from './host';
import type { SecureShareTarget } from './job';

/** What a video that is sent while it is still being encoded is bound to. */
export type SecureShareMediaV2Session = {
  readonly checkpoint: SecureCheckpoint;
  /** Fails once others would get the video than those whom the user chose. */
  assertCurrent(signal?: AbortSignal): Promise<void>;
  request(path: string, body?: object, signal?: AbortSignal): Promise<unknown>;
  publish(id: string, payload: unknown, signal?: AbortSignal): Promise<void>;
  localDevice(signal?: AbortSignal): Promise<string>;
  close(): void;
};

export async function createSecureShareMediaV2Session(
  host: SecureShareHost,
  target: SecureShareTarget,
  status: SecureShareStatus | null,
): Promise<SecureShareMediaV2Session> {
  // Only a peer target other than the owner qualifies, and the device must belong to the owner's
  // account.
  const isReady =
    target.kind === 'peer' &&
    status?.ready &&
    status.fence &&
    isHex(status.instance, 32) &&
    isHex(status.owner, 64) &&
    status.owner !== target.id &&
    status.device?.account === status.owner;
  if (!isReady || !status.fence) throw preparing();
  const { owner, instance } = status;
  const { room } = status.fence;
  const coordinator = shareCoordinator(host, { owner, instance, room, target });

  async function begin(): Promise<SecureShareMediaV2Session> {
    const checkpoint = await coordinator.prepareMedia(room);
    const live = (signal: AbortSignal | undefined) => {
      host.active();
      throwIfAborted(signal, 'Отправка отменена.');
    };
    async function assertCurrent(signal?: AbortSignal): Promise<void> {
      live(signal);
      // The status is read anew on each check, since the engine, room or device can change during
      // a long encoding.
      const now = await shareSecureStatus(host, owner, target);
      const isSame =
        now?.ready &&
        now.owner === owner &&
        now.instance === instance &&
        now.fence?.room === room &&
        now.device?.device === checkpoint.device;
      if (!isSame) throw new Error('Sharing protection changed');
      // The status request takes time, so abort and host are asked again before the coordinator
      // is.
      live(signal);
      const { epoch, policyDigest } = await coordinator.checkpoint(room);
      // The same device can still face another audience; epoch and policy digest show that.
      if (epoch !== checkpoint.epoch || policyDigest !== checkpoint.policyDigest) {
        throw new Error('Sharing audience changed');
      }
    }
    async function guarded<Result>(signal: AbortSignal | undefined, work: () => Promise<Result>): Promise<Result> {
      await assertCurrent(signal);
      const result = await work();
      // A result is handed back only if the audience still stood when the work ended. Work that
      // was already done is not undone by a failure here.
      await assertCurrent(signal);
      return result;
    }
    // The caller gets no session until one full check has passed.
    await assertCurrent();
    return {
      checkpoint,
      assertCurrent,
      request: (path, body, signal) => guarded(signal, () => host.request(path, body, target)),
      // Pinned to the session's own checkpoint, so the audience is not taken from a newer state.
      publish: (id, payload, signal) =>
        guarded(signal, () => coordinator.sendPinnedMedia(checkpoint, id, payload, true)),
      async localDevice(signal) {
        await assertCurrent(signal);
        return checkpoint.device;
      },
      close: () => coordinator.close(),
    };
  }

  try {
    return await begin();
  } catch (failure) {
    // On failure the caller has no session to close, so the coordinator is closed here.
    coordinator.close();
    throw failure;
  }
}
