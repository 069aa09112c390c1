/*
 * Ties one outgoing video to the state of its chat, and gives the sending code a transport and the
 * control that authenticates its headers. The checkpoint decides the way: a secure chat gets both
 * from one binding, a pairing gets them built here around shared checks that the chat hasn't
 * changed. Those checks run once before anything is built and are handed on, so that later steps
 * can repeat them. A stored record whose epoch comes from the two public keys alone can be moved
 * to the present pairing, which makes a new manifest and box and stores them together.
 */
import type { Attachment } from '@/core/formats/attachment';
import type { MessageOptions } from '@/model/messages/message-records';
import { assertLegacyStaging } from '@/net/api/fence/legacy-write-fence';
import { randomBytes } from '@/platform/random';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import { secureInitialPeerEpoch } from '@/secure/protocol/trust/chat-context';
import type { NativeProducer } from '../../../media/runtime/native-producer';
import type { MediaV2Runtime } from '../../../media/runtime/native-runtime';
import { videoBeginnings } from '../../../media/runtime/picked-video';
import { createMediaV2SenderControl } from '../../../media/streaming/content-key';
import { createPairMediaV2Transport } from '../../../media/streaming/pair-transport';
import { type MediaV2Checkpoint, parseMediaV2ConversationCheckpoint } from '../../../media/streaming/records';
import {
  createPairMediaV2AuthenticatedControl,
  type MediaV2AuthenticatedControl,
} from '../../../media/streaming/sealed-headers';
import { mediaV2SecureBinding } from '../../../media/streaming/secure-binding';
import type { MediaV2SenderTransport } from '../../../media/streaming/transport';
import { guardTransfer, mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';
import { changeMediaV2Resume, type MediaV2OutgoingResume } from './resume-record';

export const NO_SERVER = 'Сначала подключите VPS. Видео осталось на устройстве.';

/** A video as its message shows it, and what its transfer is bound to. */
export type BoundVideo = {
  readonly id: string;
  /**
   * Holds either the audience of a secure chat or the epoch of a pairing, and its protocol picks
   * the branch taken in the binding.
   */
  readonly checkpoint: MediaV2Checkpoint;
  /**
   * Goes into the pair header and is compared with the stored record when the transfer opens, so a
   * retry has to bring the same value.
   */
  readonly time: number;
  readonly attachment: Attachment;
  readonly options: MessageOptions;
};

/** Ties a video that is sent to the chat as it is now: after a change of server or pairing nothing of it leaves any more. */
export async function mediaV2OutgoingBinding(
  chat: ChatCore,
  video: BoundVideo & { readonly signal: AbortSignal },
): Promise<{ transport: MediaV2SenderTransport; authenticated: MediaV2AuthenticatedControl }> {
  const runtime = chat.hooks.mediaV2();
  if (!runtime) throw new Error('Обновите Rivu: потоковая отправка видео недоступна.');
  const { time, attachment, options, signal } = video;
  const binding = parseMediaV2ConversationCheckpoint(video.checkpoint);
  const { identity, peer, mode, server, secureTarget } = chat;
  if (binding.protocol === 'secure-v3') {
    if (!(await isSecureChatActive(identity.publicKey, secureTarget))) {
      throw new Error('Защищённая беседа изменилась. Передача остановлена.');
    }
    // The chat may have changed during the await above, so it is checked again before its server
    // is read.
    chat.assertSending(signal);
    if (!chat.server) throw new Error(NO_SERVER);
    const { protocol: _, ...checkpoint } = binding;
    const { transport, authenticated } = mediaV2SecureBinding(chat, runtime, { ...video, checkpoint });
    return { transport: transport.sender, authenticated };
  }
  const assertWritable = () => assertLegacyStaging(identity.publicKey, { kind: 'peer', peer });
  await assertWritable();
  chat.assertSending(signal);
  if (!server) throw new Error(NO_SERVER);
  if (binding.epoch !== mediaV2PairEpoch(chat)) throw new Error('Контакт изменился. Откройте чат снова.');

  // Cancelling is checked without the signal, so it doesn't hang on the signal of the sending;
  // every other step has to pass both checks.
  const assertCancelCurrent = guardTransfer(chat, 'Подключение или контакт изменились. Откройте чат снова.');
  const assertCurrent = () => {
    chat.assertSending(signal);
    assertCancelCurrent();
  };
  const { sender } = createPairMediaV2Transport({
    client: server,
    owner: identity.publicKey,
    peer,
    epoch: binding.epoch,
    wire: runtime.pairWire,
    assertCurrent,
    assertCancelCurrent,
  });
  const authenticated = createPairMediaV2AuthenticatedControl({
    identity,
    peer,
    mode,
    time,
    caption: attachment.caption,
    options,
    random: randomBytes,
    // Takes the signal of the single step and repeats the asynchronous write check, which the
    // synchronous `assertCurrent` can't do.
    authorize: async stepSignal => {
      await assertWritable();
      chat.assertSending(stepSignal);
    },
    assertCurrent,
  });
  return { transport: sender, authenticated };
}

/**
 * A video for somebody who was known from a card alone: the server has never taken anything of it, and now that the two are
 * contacts, it gets a header and a key for their pairing.
 */
export async function boundToPairing(
  chat: ChatCore,
  runtime: MediaV2Runtime,
  record: MediaV2OutgoingResume,
  producer: NativeProducer,
): Promise<MediaV2OutgoingResume> {
  const { manifest, time, attachment, options } = record;
  const { id, checkpoint: before } = manifest;
  const checkpoint = { protocol: 'pair-v2', epoch: mediaV2PairEpoch(chat) } as const;
  const isOfNoPairing =
    before.protocol === 'pair-v2' && before.epoch === secureInitialPeerEpoch([chat.identity.publicKey, chat.peer]);
  // A secure checkpoint, one from a real pairing, or a chat still at the initial epoch leaves the
  // record as it is. With initial epoch A, a record at A in a chat now at B goes on; a record
  // already at B returns here, so a second call changes nothing.
  if (!isOfNoPairing || before.epoch === checkpoint.epoch) return record;

  const signal = chat.historySignal();
  // Carries the new checkpoint: with the old one the binding would refuse the epoch.
  const video = { id, time, checkpoint, attachment, options, signal };
  const { authenticated } = await mediaV2OutgoingBinding(chat, video);
  const crypto = createMediaV2SenderControl({ randomKey: () => randomBytes(32), authenticated, native: runtime.keys });
  const present = { ...manifest, checkpoint };
  const { handle, box } = await videoBeginnings.run('', async () => {
    await producer.begin?.(signal);
    return crypto.begin(present, signal);
  });
  // The handle isn't needed after this, but `true` keeps the key for the sending that follows.
  await crypto.release(handle, true);
  // Manifest and box change together, because opening the transfer compares both with the record.
  const bound = { ...record, manifest: present, box };
  // A record that was removed in the meantime isn't created anew: the change throws instead.
  await changeMediaV2Resume(chat, id, stored => {
    if (!stored) throw new Error('Очередь потокового видео потеряна.');
    return bound;
  });
  return bound;
}
