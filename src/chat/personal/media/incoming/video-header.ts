/*
 * Checks the header of a streamed video in a pair chat, and stores the header of either kind of
 * chat as a journal and a card in the history. `readHeader` makes the journal of a pair chat,
 * while that of a secure chat comes ready made; `keepHeader` takes both. It writes the journal
 * before the card and treats a repeated header according to the card that it finds.
 * `assertSameHeader` goes the other way: it opens the envelope kept in a pair journal again and
 * compares it with the fields around it.
 */
import { isRecord } from '@/basics/record-checks';
import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { attachmentLabel } from '@/core/formats/attachment';
import { markStreamedVideo } from '@/core/storage/media/streamed-video-marks';
import { timeInChat } from '@/model/messages/arrival-time';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import type { ServerClient } from '@/net/api/client/server-client';
import {
  assertSameMediaV2Manifest,
  type MediaV2ReceiveJournal,
  type PairJournal,
} from '../../../media/streaming/receive-journal';
import { pairMediaV2OpenControl, parseMediaV2OpenControl } from '../../../media/streaming/sealed-headers';
import { mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';
import { RefusedContentError } from '../../reception/refused-content';
import { incomingCard, isComplete } from './video-card';
import { removeMediaV2ReceiveJournal, saveMediaV2ReceiveJournal } from './video-journal';

/** What the header of a video says, checked against the chat. */
export function readHeader(
  chat: ChatCore,
  { origin }: ServerClient,
  packet: PeerPacket,
  { nonce, ciphertext }: SealedBox,
): PairJournal {
  const { identity, peer, mode } = chat;
  const owner = identity.publicKey;
  const { manifest } = parseMediaV2OpenControl(pairMediaV2OpenControl(packet));
  const { id, checkpoint, name, reservedBytes } = manifest;
  // The epoch ties the header to the present state of this pair, and sender and recipient tie it
  // to this direction. An own header that came back would fail on the sender.
  const isOfThisChat =
    checkpoint.protocol === 'pair-v2' &&
    checkpoint.epoch === mediaV2PairEpoch(chat) &&
    id === packet.id &&
    manifest.sender === peer &&
    manifest.recipient === owner;
  if (!isOfThisChat) throw new Error('Карточка потокового видео относится к другой беседе.');
  const { attachment } = packet.data;
  // Only the caption is taken from the packet's attachment, and anything but a string counts as
  // none. Name and size come from the manifest, so the card can't contradict it.
  const caption = isRecord(attachment) && typeof attachment.caption === 'string' ? attachment.caption : '';
  return {
    v: 1,
    kind: 'pair',
    id,
    owner,
    peer,
    mode,
    origin,
    time: packet.time,
    checkpoint,
    manifest,
    attachment: mediaV2ProvisionalAttachment({ name, reservedBytes, caption }),
    options: parseMessageOptions(packet.data, [owner, peer]),
    box: { nonce, ciphertext },
  };
}

/** The journal first: a message without it could never be completed. True when the message is new. */
export function keepHeader(chat: ChatCore, journal: MediaV2ReceiveJournal): Promise<boolean> {
  const { id, time, attachment, manifest, options } = journal;
  const { sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs } = manifest;
  // Search, journal and card are one task of the chat's queue, so that two copies of a header
  // don't both find that no message is there.
  return chat.serial(async () => {
    const held = findMessage(chat.messages, { id, from: 'peer' });
    // A deleted message stays deleted, and its journal must not come back, or the video would be
    // fetched again.
    if (held?.deleted) return false;
    if (held) {
      const { mediaV2 } = held;
      // Only what the card shows is compared. A `sourceBytes` that is greater by one already makes
      // it another video.
      const isSame =
        mediaV2?.sourceBytes === sourceBytes &&
        mediaV2.durationMs === durationMs &&
        held.attachment?.name === attachment.name;
      // A changed repeat in a secure chat is refused as content; in a pair chat it is an ordinary
      // error. The card that is held stays as it was in both.
      if (journal.kind === 'secure') {
        if (!isSame) throw new RefusedContentError('Повторная карточка защищённого видео изменилась.');
      } else {
        if (!isSame) throw new Error('Описание потокового видео изменилось.');
        // Gives an unfinished video its journal back if that is gone. One that is still there
        // stays, provided that it says the same. A video that is complete or unavailable needs
        // none.
        if (!isComplete(held) && !held.mediaV2Unavailable) await saveMediaV2ReceiveJournal(chat, journal);
      }
      return false;
    }
    await markStreamedVideo(chat.identity, chat.peer, 'peer', id);
    // What a killed app has left without its message must not hold this one back, and with it those of all secure chats.
    if (journal.kind === 'secure') await removeMediaV2ReceiveJournal(chat, id);
    // Saving fails when a different journal is stored under this id. A pair chat relies on that
    // check, while a secure chat has just removed what was there.
    await saveMediaV2ReceiveJournal(chat, journal);
    // The options come before the state of the video, so they can't replace it. `open` together
    // with `pending` is what `isAwaited` looks for.
    const card: ChatMessage = {
      id,
      from: 'peer',
      text: attachmentLabel(attachment),
      attachment,
      ...options,
      mediaV2: { v: 2, state: 'open', sourceBytes, reservedBytes, maxSegments, durationMs, segmentDurationMs },
      mediaDownload: 'pending',
      time: timeInChat(time),
      receivedAt: Date.now(),
      status: 'delivered',
      ...(journal.kind === 'secure' && {
        secureRoom: journal.descriptor.room,
        secureSender: journal.descriptor.senderDevice,
      }),
    };
    await chat.commit([card]);
    // Asks the history again after the commit, since a card that was deleted meanwhile is not new
    // to anybody.
    return incomingCard(chat, id) !== undefined;
  });
}

/** Fails when the header, as it is kept, says something else than the journal around it. */
export function assertSameHeader({ identity, peer }: ChatCore, journal: PairJournal): void {
  const { id, box, time, mode, options, manifest } = journal;
  const packet = open(box, identity, peer);
  // The options are parsed anew with the same two keys as in `readHeader`, so that equal packets
  // give equal records.
  const isSame =
    packet.id === id &&
    packet.time === time &&
    packet.mode === mode &&
    sameRecord(parseMessageOptions(packet.data, [identity.publicKey, peer]), options);
  if (!isSame) throw new Error('Сохранённый конверт видео изменился.');
  // The manifest is compared last, and from the envelope itself, so a journal whose manifest alone
  // was altered fails too.
  assertSameMediaV2Manifest(parseMediaV2OpenControl(pairMediaV2OpenControl(packet)).manifest, manifest);
}
