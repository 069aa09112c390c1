import type { Attachment } from '@/core/formats/attachment';
import type { MessageOptions } from '@/model/messages/message-records';
import { assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import { randomBytes } from '@/platform/random';
import { isSecureChatActive } from '@/secure/protocol/chat/active-rule';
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

export const NO_SERVER = 'Сначала подключите VPS. Видео осталось на устройстве.';

/** A video as its message shows it, and what its transfer is bound to. */
export type BoundVideo = {
  readonly id: string;
  readonly checkpoint: MediaV2Checkpoint;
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
    chat.assertSending(signal);
    if (!chat.server) throw new Error(NO_SERVER);
    const { protocol: _, ...checkpoint } = binding;
    const { transport, authenticated } = mediaV2SecureBinding(chat, runtime, { ...video, checkpoint });
    return { transport: transport.sender, authenticated };
  }
  const assertWritable = () => assertLegacyWrite(identity.publicKey, { kind: 'peer', peer }, server?.origin);
  await assertWritable();
  chat.assertSending(signal);
  if (!server) throw new Error(NO_SERVER);
  if (binding.epoch !== mediaV2PairEpoch(chat)) throw new Error('Контакт изменился. Откройте чат снова.');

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
    authorize: async stepSignal => {
      await assertWritable();
      chat.assertSending(stepSignal);
    },
    assertCurrent,
  });
  return { transport: sender, authenticated };
}
