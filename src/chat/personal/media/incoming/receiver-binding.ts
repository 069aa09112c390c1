import type { ServerClient } from '@/net/api/client/server-client';
import { type MediaV2StatusReply, parseMediaV2Status } from '@/net/api/frames/media-v2-records';
import { randomBytes } from '@/platform/random';
import type { MediaV2Runtime } from '../../../media/runtime/native-runtime';
import { createPairMediaV2Transport } from '../../../media/streaming/pair-transport';
import type { MediaV2ReceiveJournal, PairJournal, SecureJournal } from '../../../media/streaming/receive-journal';
import {
  createPairMediaV2AuthenticatedControl,
  type MediaV2AuthenticatedControl,
} from '../../../media/streaming/sealed-headers';
import { mediaV2SecureBinding } from '../../../media/streaming/secure-binding';
import type { AssertCheckpoint } from '../../../media/streaming/send-options';
import type { MediaV2ReceiverTransport } from '../../../media/streaming/transport';
import { guardTransfer, mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';

/** What an incoming video needs of its chat. */
export type ReceiverBinding = {
  /** The server's half. */
  readonly transport: MediaV2ReceiverTransport;
  readonly authenticated: MediaV2AuthenticatedControl;
  readonly assertCurrent: AssertCheckpoint;
};

/** Ties an incoming video to the chat as it is now: after a change of server, pairing or members nothing of it is taken any more. */
export function bindReceiver(chat: ChatCore, runtime: MediaV2Runtime, journal: MediaV2ReceiveJournal): ReceiverBinding {
  return journal.kind === 'pair' ? bindToPair(chat, runtime, journal) : bindToRoom(chat, runtime, journal);
}

/** How the server is asked for an incoming video. */
export function addressOf(chat: ChatCore, { id, checkpoint }: MediaV2ReceiveJournal) {
  return { sender: chat.peer, recipient: chat.identity.publicKey, id, checkpoint, signal: chat.historySignal() };
}

/** What the server has of a video. Fails when the chat isn't the one any more that it was sent in. */
export async function askStatus(
  chat: ChatCore,
  server: ServerClient,
  journal: MediaV2ReceiveJournal,
): Promise<MediaV2StatusReply> {
  if (journal.kind === 'pair') {
    pairEpochOf(chat, journal);
    return server.mediaV2Status(chat.peer, journal.id, { signal: chat.historySignal() });
  }
  const runtime = chat.hooks.mediaV2();
  if (!runtime) throw new Error('Получение потокового видео сейчас недоступно.');
  const { transport } = bindToRoom(chat, runtime, journal);
  return parseMediaV2Status(await transport.status({ ...addressOf(chat, journal), after: -1 }));
}

function pairEpochOf(chat: ChatCore, { checkpoint }: PairJournal): string {
  if (checkpoint.protocol !== 'pair-v2' || checkpoint.epoch !== mediaV2PairEpoch(chat)) {
    throw new Error('Контакт изменился. Откройте чат снова.');
  }
  return checkpoint.epoch;
}

function bindToPair(chat: ChatCore, runtime: MediaV2Runtime, journal: PairJournal): ReceiverBinding {
  const { identity, peer, mode, server } = chat;
  const { time, options, attachment } = journal;
  const owner = identity.publicKey;
  const epoch = pairEpochOf(chat, journal);
  if (!server) throw new Error('Сервер потокового видео недоступен.');
  const { receiver } = createPairMediaV2Transport({
    client: server,
    owner,
    peer,
    epoch,
    wire: runtime.pairWire,
    assertCurrent: guardTransfer(chat, 'Контакт или подключение изменились.'),
  });
  const assertCurrent = guardTransfer(chat, 'Подключение изменилось. Откройте чат снова.');
  const authenticated = createPairMediaV2AuthenticatedControl({
    identity,
    peer,
    mode,
    time,
    options,
    caption: attachment.caption,
    random: randomBytes,
    async authorize(signal) {
      chat.assertSending(signal);
    },
    assertCurrent,
  });
  return { transport: receiver, authenticated, assertCurrent };
}

function bindToRoom(chat: ChatCore, runtime: MediaV2Runtime, journal: SecureJournal): ReceiverBinding {
  const { room, senderDevice: device, epoch, policyDigest } = journal.descriptor;
  const binding = mediaV2SecureBinding(chat, runtime, {
    ...journal,
    checkpoint: { room, device, epoch, policyDigest },
  });
  const { transport, authenticated } = binding;
  return {
    transport: transport.receiver,
    authenticated,
    assertCurrent: () => binding.assertCurrent(chat.historySignal()),
  };
}
