import { mediaV2Runtime } from '@/chat/media/runtime/native-runtime';
import { createMediaV2ReceiverEngine, createMediaV2SenderControl } from '@/chat/media/streaming/content-key';
import type { MediaV2Producer } from '@/chat/media/streaming/native-side';
import { createPairMediaV2Transport } from '@/chat/media/streaming/pair-transport';
import { receiveMediaV2 } from '@/chat/media/streaming/receiver';
import { createPairMediaV2AuthenticatedControl } from '@/chat/media/streaming/sealed-headers';
import type { MediaV2SendOptions } from '@/chat/media/streaming/send-options';
import { sendMediaV2 } from '@/chat/media/streaming/sender';
import { nativeProfile, provideProfileServices, random } from '@/core/crypto/profile/native-profile';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { setPairState } from '@/core/storage/history/pair-state';
import { listContacts } from '@/model/contacts/contact-list';
import { openVideo } from '@/native/open-video';
import { accessClient } from '@/net/api/access/access-client';

export { openVideo };

const MODE = 'vps-relay';

/** One side of a streamed video, in the page of a test: all of the transfer, without the chat that will drive it. */
export async function openSide() {
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: async () => {} });
  await nativeProfile.initialize();
  const identity = await nativeProfile.getIdentity();
  const owner = identity.publicKey;
  const [contact] = await listContacts();
  const { publicKey: peer, pairEpoch } = contact!;
  const epoch = pairEpoch!;
  await setPairState(owner, peer, { epoch, active: true, cleaned: true });
  const client = await accessClient(location.origin, MODE);
  client.bindOutboundOwner(owner);
  client.pairScope = { peer, epoch };
  await client.mediaV2Protocol();

  const runtime = mediaV2Runtime()!;
  const { signal, abort } = cancellation();
  const assertCurrent = () => {};
  const checkpoint = { protocol: 'pair-v2', epoch } as const;
  const transport = createPairMediaV2Transport({ client, owner, peer, epoch, wire: runtime.pairWire, assertCurrent });
  const authenticated = createPairMediaV2AuthenticatedControl({
    identity,
    peer,
    mode: MODE,
    time: Date.now(),
    random,
    assertCurrent,
    authorize: async () => {},
  });
  const crypto = createMediaV2SenderControl({ randomKey: () => random(32), authenticated, native: runtime.keys });
  const engine = createMediaV2ReceiverEngine({ authenticated, native: { ...runtime.keys, ...runtime.receiver } });

  async function headerOf(id: string): Promise<SealedBox> {
    for (;;) {
      const items = (await client.inbox(peer)) as (SealedBox & { id: string })[];
      const header = items.find(item => item.id === id);
      if (header) return { nonce: header.nonce, ciphertext: header.ciphertext };
      await new Promise(resolve => setTimeout(resolve, 50));
    }
  }

  return {
    abort,
    /** All that the encoder does, and nothing else. */
    async encode(producer: MediaV2Producer, transferId: string): Promise<void> {
      const cryptoHandle = await runtime.keys.installSenderKey({ transferId, contentKey: random(32), signal });
      const steps = producer.produce({ transferId, cryptoHandle, signal });
      while (!(await steps.next()).done);
      await producer.release?.(transferId);
    },
    prepare: (clip: { url: string; size: number }, transferId: string) =>
      runtime.preparePicked({
        file: { kind: 'video', name: 'clip.mov', uri: clip.url, size: clip.size },
        hd: true,
        transferId,
        signal,
      }),
    send: (producer: MediaV2Producer, id: string, onProgress?: MediaV2SendOptions['onProgress']) =>
      sendMediaV2({
        sender: owner,
        recipient: peer,
        id,
        checkpoint,
        producer,
        crypto,
        transport: transport.sender,
        signal,
        assertCurrent,
        adaptiveUploadBatches: runtime.adaptiveUploadBatches,
        ...(onProgress && { onProgress }),
      }),
    /** Also tells the server that the video is stored. */
    async receive(id: string, onPlayable: (uri: string) => unknown = () => {}, onProgress = (_: unknown) => {}) {
      const received = await receiveMediaV2({
        sender: peer,
        recipient: owner,
        id,
        box: await headerOf(id),
        checkpoint,
        engine,
        transport: transport.receiver,
        signal,
        assertCurrent,
        onPlayable,
        onProgress,
      });
      await received.acknowledge();
      return { localUri: received.localUri, actualBytes: received.actualBytes, digest: received.digest };
    },
  };
}

function cancellation() {
  const controller = new AbortController();
  return { signal: controller.signal, abort: () => controller.abort() };
}
