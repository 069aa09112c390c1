import { isIntegerWithin } from '@/basics/record-checks';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { removeVoice, saveVoice } from '@/core/storage/media/voice-store';
import { findSocialLetter, listSocialLettersFor, saveSocialLetter } from '@/model/letters/letter-store';
import {
  mergeSocialLetter,
  type SocialContent,
  type SocialLetter,
  socialLetterRef,
} from '@/model/letters/social-letter';
import { timeInChat } from '@/model/messages/arrival-time';
import { reconcileSupport, reconcileTogether } from '../../letters/reconcile';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { receiveFile } from '../media/incoming/file-download';
import { parseFileStatus } from '../media/incoming/progressive-read';
import type { SecureSource } from './receive-packet';
import { asContent, RefusedContentError } from './refused-content';

/** The server counts only those of which it was told. The other places of the mailbox are for everybody else. */
const MOST_FROM_ONE = 450;

/** Stores an envelope of the peer with its media, unless it is here already or was taken back, and tells the sender. */
export async function receiveEnvelope(
  chat: Conversation,
  packet: PeerPacket,
  { voice, ...content }: SocialContent,
  source: SecureSource | undefined,
): Promise<boolean> {
  const { id } = packet;
  const isLive = () => isEnvelopeLive(chat, id, content.mode, source !== undefined);
  if (!(await isLive())) return true;
  if (!isIntegerWithin(packet.time, 1)) throw new RefusedContentError('Неверное время конверта.');
  const held = await findSocialLetter(chat.identity, { peer: chat.peer, from: 'peer', id });
  const letter: SocialLetter = {
    id,
    peer: chat.peer,
    from: 'peer',
    ...content,
    ...(source && { secureRoom: source.room, secureSender: source.senderDevice }),
    ...(voice && { voice: parseVoiceMetadata(voice) }),
    time: timeInChat(packet.time, held?.time),
    status: 'delivered',
  };
  try {
    await storeLetter(chat, packet, letter, voice);
  } catch (failure) {
    if (await isLive()) throw failure;
  }
  if (!(await isLive())) return true;

  const stored = await findSocialLetter(chat.identity, letter);
  if (stored && !chat.closed) chat.hooks.socialReceived(stored);
  // The sender of a secure one hears of it once its file is here.
  if (source && stored?.secureMedia) chat.secureFiles.finishSecureSocialAttachment(stored).catch(() => {});
  else await chat.receipts.confirm(id, false, source !== undefined);
  return true;
}

/** Its media first, and apart from the chat's own changes: a large file takes its time. */
async function storeLetter(
  chat: ChatCore,
  packet: PeerPacket,
  letter: SocialLetter,
  voice: VoiceMessage | undefined,
): Promise<void> {
  const { identity, peer } = chat;
  const { id, attachment } = letter;
  const letters = await listSocialLettersFor(identity);
  // Refuses other content under the id of a stored one, and one more than the mailbox holds.
  asContent(() => mergeSocialLetter(letters, letter));
  const ref = socialLetterRef(letter);
  if (letters.some(other => socialLetterRef(other) === ref)) return;
  const received = letters.filter(other => other.peer === peer && other.from === 'peer');
  if (received.length >= MOST_FROM_ONE) throw new RefusedContentError('Достигнут лимит: 500 конвертов.');
  if (attachment && !letter.secureRoom) {
    const takesBatches = attachment.parts > 1 && (await givesPairs(chat, id, attachment));
    await receiveFile(chat, packet, attachment, { takesBatches, isKeptClosed: true });
  }
  await chat.serial(async () => {
    if (voice) await saveVoice(identity, peer, 'peer', id, voice);
    await saveSocialLetter(identity, letter);
  });
}

/** Whether the server gives two parts of a file in one request. An older one doesn't say. */
async function givesPairs({ server, peer }: ChatCore, id: string, { parts }: Attachment): Promise<boolean> {
  try {
    return parseFileStatus(await server!.fileStatus(peer, id), parts).takesBatches;
  } catch {
    return false;
  }
}

/** Asks the server whether the sender has taken the envelope back, and acts on what it says of it. */
async function isEnvelopeLive(
  chat: Conversation,
  id: string,
  mode: SocialContent['mode'],
  isSecure: boolean,
): Promise<boolean> {
  const { server, identity, peer } = chat;
  if (!server) throw new Error('Для получения конверта подключитесь к серверу.');
  const refs = [{ owner: peer, peer: identity.publicKey, id }];
  let state: { revoked?: boolean; hidden?: boolean } | undefined;
  if (mode === 'together') {
    const reply = await server.socialSync(refs);
    await reconcileTogether(identity, reply);
    state = reply.sessions[0];
  } else {
    const controls = await server.supportSync(refs);
    await reconcileSupport(identity, controls);
    state = controls[0];
  }
  if (!state?.revoked && !state?.hidden) return true;
  await removeAttachment(identity, peer, 'peer', id);
  await removeVoice(identity, peer, 'peer', id);
  // The user has removed it before its sender heard that it had come.
  if (!state.revoked) await chat.receipts.confirm(id, false, isSecure);
  return false;
}
