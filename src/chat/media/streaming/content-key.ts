/*
 * Keeps the raw key of a streamed video out of the callers' hands: they get a handle from the
 * native side, and the sender a sealed header too, while the bytes themselves are used within one
 * call and then overwritten. Sender and receiver each remember which transfer a handle belongs to
 * until it is released, and refuse to finish with a handle that is unknown or belongs to another
 * video. The sender also remembers the sealed header of each transfer, so that beginning the same
 * one again gives the same header.
 */
import { hex } from '@/core/crypto/codecs';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import type { MediaV2Keys, MediaV2Receiver } from './native-side';
import {
  isReference,
  type MediaV2FinalManifest,
  type MediaV2OpenManifest,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
} from './records';
import {
  decodeKey,
  type MediaV2AuthenticatedControl,
  parseMediaV2FinalControl,
  parseMediaV2OpenControl,
} from './sealed-headers';

/** The content key of a video that is sent, and its sealed headers. */
export type MediaV2SenderControl = {
  /** Of a video that has its key already: that key and the same sealed header. */
  begin(manifest: MediaV2OpenManifest, signal: AbortSignal): Promise<{ handle: string; box: SealedBox }>;
  finish(handle: string, manifest: MediaV2FinalManifest, signal: AbortSignal): Promise<SealedBox>;
  /** With `keep`, the same video can begin once more. */
  release(handle: string, keep: boolean): Promise<void>;
};

export type SenderControlConfig = {
  /** 32 random bytes. They are overwritten after use. */
  randomKey(): Uint8Array;
  readonly authenticated: MediaV2AuthenticatedControl;
  readonly native: Pick<MediaV2Keys, 'installSenderKey' | 'reopenSenderKey' | 'release'>;
};

export function createMediaV2SenderControl({
  randomKey,
  authenticated,
  native,
}: SenderControlConfig): MediaV2SenderControl {
  // Handle to transfer id, for handles in use. A released handle is gone from here, so finishing
  // with it fails.
  const transferOf = new Map<string, string>();
  // By transfer id. An entry without a handle was released with `keep`: the next beginning has to
  // reopen its key.
  const transfers = new Map<string, { handle?: string | undefined; box: SealedBox }>();

  async function reopen(transferId: string, signal: AbortSignal): Promise<string> {
    if (!native.reopenSenderKey) {
      throw new Error('Обновите Rivu: восстановление отправки потокового видео недоступно.');
    }
    // Just the transfer id goes in, no key bytes: this depends on the native side still having the
    // key.
    const handle = await native.reopenSenderKey({ transferId, signal });
    if (!isReference(handle)) throw new Error('Не удалось восстановить ключ потокового видео.');
    return handle;
  }

  return {
    async begin(given, signal) {
      const manifest = parseMediaV2OpenManifest(given);
      const { id } = manifest;
      const known = transfers.get(id);
      if (known) {
        // A handle in use is given out again. A new key would not match the header that is already
        // sealed, so a missing handle is reopened, not replaced.
        const handle = known.handle ?? (await reopen(id, signal));
        known.handle = handle;
        transferOf.set(handle, id);
        return { handle, box: known.box };
      }

      const contentKey = randomKey();
      // A random source that gives the wrong type, a wrong length or nothing but zeros must stop
      // the transfer before anything is sealed with it.
      if (!(contentKey instanceof Uint8Array) || contentKey.length !== 32 || contentKey.every(byte => byte === 0)) {
        throw new Error('Не удалось создать ключ потокового видео.');
      }
      let handle: string | undefined;
      try {
        handle = await native.installSenderKey({ transferId: id, contentKey, signal });
        if (!isReference(handle)) throw new Error('Не удалось подготовить защиту потокового видео.');
        const box = await authenticated.sealOpen({ v: 2, manifest, contentKey: hex(contentKey) }, signal);
        // Recorded only once both the key and the header exist. A beginning that fails leaves no
        // entry, so the next attempt starts with a fresh key.
        transferOf.set(handle, id);
        transfers.set(id, { handle, box });
        return { handle, box };
      } catch (error) {
        // If sealing fails, the key is installed already and nobody else knows its handle.
        await releaseUnused(native, handle);
        throw error;
      } finally {
        // Runs on success and on failure alike, and not before sealing is over, since the header
        // is made from these bytes.
        contentKey.fill(0);
      }
    },

    async finish(handle, given, signal) {
      const manifest = parseMediaV2FinalManifest(given);
      // A released handle gives undefined here, which matches no id, so it is refused like a
      // handle of another video.
      if (transferOf.get(handle) !== manifest.id) throw new Error('Изменилась защита потокового видео.');
      return authenticated.sealFinal({ v: 2, manifest }, signal);
    },

    async release(handle, keep) {
      const id = transferOf.get(handle);
      // Forgotten before the native call is awaited: the handle is dead from here on, even if the
      // native release fails.
      transferOf.delete(handle);
      if (id !== undefined) {
        // Without `keep` the header goes too, and the same id would get a new key. With it, the
        // handle is cleared only if it is still the current one, so a late release cannot wipe a
        // newer handle.
        const transfer = transfers.get(id);
        if (!keep) transfers.delete(id);
        else if (transfer?.handle === handle) transfer.handle = undefined;
      }
      await native.release(handle, keep);
    },
  };
}

/** One video that is received: its header, its key, and where its segments go. */
export type MediaV2ReceiverEngine = Required<Pick<MediaV2Receiver, 'contiguousOnly' | 'refreshPlayable'>> &
  Pick<MediaV2Receiver, 'snapshot' | 'accept' | 'playable' | 'finalize'> & {
    open(request: {
      readonly id: string;
      readonly box: SealedBox;
      readonly signal: AbortSignal;
    }): Promise<{ handle: string; manifest: MediaV2OpenManifest }>;
    openFinal(handle: string, box: SealedBox, signal: AbortSignal): Promise<MediaV2FinalManifest>;
    /** With `keep`, a later attempt goes on with what is stored. */
    release(handle: string, keep: boolean): Promise<void>;
  };

export type ReceiverEngineConfig = {
  readonly authenticated: MediaV2AuthenticatedControl;
  readonly native: Pick<MediaV2Keys, 'installReceiverKey' | 'release'> & MediaV2Receiver;
};

export function createMediaV2ReceiverEngine({ authenticated, native }: ReceiverEngineConfig): MediaV2ReceiverEngine {
  // Handles from `open` until `release`. The other calls of the engine check against this map
  // before they reach the native side.
  const transferOf = new Map<string, string>();

  function assertLive(handle: string): void {
    if (!transferOf.has(handle)) throw new Error('Получение потокового видео завершено.');
  }

  return {
    contiguousOnly: native.contiguousOnly === true,
    refreshPlayable: native.refreshPlayable === true,

    async open({ id, box, signal }) {
      const { manifest, contentKey: key } = parseMediaV2OpenControl(await authenticated.openOpen(box, signal));
      // The id inside the sealed header has to match the one asked for, and this is settled before
      // any key is installed.
      if (manifest.id !== id) throw new Error('Заголовок относится к другому видео.');
      const contentKey = decodeKey(key);
      let handle: string | undefined;
      try {
        handle = await native.installReceiverKey({ transferId: id, contentKey, manifest, signal });
        if (!isReference(handle)) throw new Error('Не удалось подготовить получение потокового видео.');
        transferOf.set(handle, id);
        return { handle, manifest };
      } catch (error) {
        await releaseUnused(native, handle);
        throw error;
      } finally {
        contentKey.fill(0);
      }
    },

    ...(native.snapshot && {
      // Present only if the native side has it, so a caller can test for the method itself.
      async snapshot(handle: string, signal: AbortSignal) {
        assertLive(handle);
        return native.snapshot!(handle, signal);
      },
    }),
    async accept(handle, batch, indices, signal) {
      assertLive(handle);
      return native.accept(handle, batch, indices, signal);
    },
    async playable(handle, contiguousSegments, signal) {
      assertLive(handle);
      return native.playable(handle, contiguousSegments, signal);
    },
    async openFinal(handle, box, signal) {
      assertLive(handle);
      // Gives the manifest without comparing its id; `finalize` does that against the handle.
      return parseMediaV2FinalControl(await authenticated.openFinal(box, signal)).manifest;
    },
    async finalize(handle, manifest, signal) {
      if (transferOf.get(handle) !== manifest.id) throw new Error('Итог относится к другому видео.');
      return native.finalize(handle, manifest, signal);
    },
    async release(handle, keep) {
      transferOf.delete(handle);
      await native.release(handle, keep);
    },
  };
}

/** The key of a step that failed. */
async function releaseUnused(native: Pick<MediaV2Keys, 'release'>, handle: string | undefined): Promise<void> {
  // A failing release is swallowed, so that the caller still throws the error that led here.
  if (isReference(handle)) await native.release(handle, false).catch(() => {});
}
