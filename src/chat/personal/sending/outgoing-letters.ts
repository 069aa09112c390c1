import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { hex } from '@/core/crypto/codecs';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { failureText } from '@/core/i18n/failure-text';
import { type LoadedAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { loadVoiceForSend, saveVoice } from '@/core/storage/media/voice-store';
import {
  changeSocialLetter,
  findSocialLetter,
  removeSocialLetter,
  saveSocialLetter,
  setSocialStatus,
} from '@/model/letters/letter-store';
import type { SocialBundleItem } from '@/model/letters/social-bundle';
import {
  parseSocialContent,
  type SocialContent,
  type SocialLetter,
  socialLetterRef,
} from '@/model/letters/social-letter';
import { isSentBefore } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import { reconcileSupport, reconcileTogether } from '../../letters/reconcile';
import { envelopeWithdrawalPending } from '../../letters/withdrawal-list';
import type { ChatCore } from '../conversation/chat-core';
import { uploadFile } from '../media/outgoing/file-upload';
import { lateAudience, withAudience } from './audience';
import { promoteOutgoingContact } from './store-message';

/** What goes with a letter: one file, with the list of what it holds, or one recording. */
export type LetterMedia = { attachment?: LoadedAttachment; bundle?: SocialBundleItem[]; voice?: VoiceMessage };

/** The letters to the peer. They lie in a mailbox of their own, and only travel with the chat. */
export class OutgoingLetters {
  private readonly socialErrors = new Map<string, string>();
  private readonly socialRetries = createSingleFlight<void>();

  constructor(private readonly chat: ChatCore) {}

  /**
   * Stores a letter, calls `onSaved`, and sends it. After a failed sending it stays, and `retrySocial` sends it again. `id` is
   * for who wants to find it after a crash.
   */
  async sendSocial(
    content: Pick<SocialContent, 'title' | 'text' | 'mode'>,
    { attachment, bundle, voice }: LetterMedia = {},
    onSaved?: () => void,
    id = hex(randomBytes(16)),
  ): Promise<void> {
    const { chat } = this;
    chat.assertOpen();
    if (attachment && voice) throw new Error('В конверт можно добавить только одно вложение.');
    const parsed = parseSocialContent({ ...content, attachment: attachment?.meta, bundle, voice });
    const checkpoint = await prepareSecureChat(chat.identity.publicKey, chat.secureTarget);
    const letter = newLetter(chat, id, parsed, checkpoint);
    await store(chat, letter, attachment, parsed.voice);
    void promoteOutgoingContact(chat);
    onSaved?.();
    await this.retrySocial(letter.id);
  }

  /** Sends a stored letter that has not left yet. Two callers share one attempt. */
  retrySocial(id: string): Promise<void> {
    return this.socialRetries(id, async () => {
      try {
        await transmitSocial(this.chat, id);
        this.socialErrors.delete(id);
      } catch (failure) {
        this.socialErrors.set(id, failureText(failure));
        throw failure;
      }
    });
  }

  /** Why a letter didn't leave. */
  socialSendError(id: string): string | undefined {
    return this.socialErrors.get(id);
  }
}

async function transmitSocial(chat: ChatCore, id: string): Promise<void> {
  chat.assertOpen();
  const { identity, peer } = chat;
  const letter = await findOwn(chat, id);
  if (letter?.status !== 'pending' || letter.secureFailure || letter.declinedAt) return;
  if (await envelopeWithdrawalPending(identity, peer, id, letter.secureRoom !== undefined, true)) return;
  const { server } = chat;
  if (!server) throw new Error('Сначала подключите VPS. Конверт остался на устройстве.');
  if (!(await announce(chat, server, letter))) return;
  try {
    const addressed = await addressLate(chat, letter);
    const isDelivered = await transmit(chat, addressed).catch(failure => {
      if (isSentBefore(failure)) return false;
      throw failure;
    });
    await setSocialStatus(identity, peer, [id], isDelivered ? 'delivered' : 'queued');
  } finally {
    // Deleted while it was being sent: that has stored some of it again.
    if (!(await findOwn(chat, id))) await removeSocialLetter(identity, letter);
  }
}

/** A letter that was written before all chats had to be secure leaves through the secure one. */
async function addressLate(chat: ChatCore, letter: SocialLetter): Promise<SocialLetter> {
  const audience = await lateAudience(chat, letter);
  if (!audience) return letter;
  await changeSocialLetter(chat.identity, socialLetterRef(letter), stored => withAudience(stored, audience));
  return withAudience(letter, audience);
}

function newLetter(
  { peer }: ChatCore,
  id: string,
  { voice, ...content }: SocialContent,
  checkpoint: SecureCheckpoint | undefined,
): SocialLetter {
  const letter: SocialLetter = {
    id,
    peer,
    from: 'me',
    ...content,
    ...(voice && { voice: parseVoiceMetadata(voice) }),
    time: sharedTime(),
    status: 'pending',
  };
  return withAudience(letter, checkpoint);
}

/** All of it or nothing. */
async function store(
  chat: ChatCore,
  letter: SocialLetter,
  attachment: LoadedAttachment | undefined,
  voice: VoiceMessage | undefined,
): Promise<void> {
  const { identity, peer } = chat;
  const { id } = letter;
  try {
    if (letter.attachment) await saveAttachment(identity, peer, id, letter.attachment, attachment!.bytes);
    if (voice) await saveVoice(identity, peer, 'me', id, voice);
    chat.assertOpen();
    await saveSocialLetter(identity, letter);
  } catch (failure) {
    await removeSocialLetter(identity, letter).catch(() => {});
    throw failure;
  }
}

function findOwn({ identity, peer }: ChatCore, id: string): Promise<SocialLetter | undefined> {
  return findSocialLetter(identity, { peer, from: 'me', id });
}

/** Tells the server of a letter before it leaves. False when that is settled already: taken back, hidden or declined. */
async function announce(
  { identity, peer }: ChatCore,
  server: ServerClient,
  { id, mode }: SocialLetter,
): Promise<boolean> {
  if (mode === 'support') {
    const control = await server.supportCreate(id, peer);
    if (control.revoked) await reconcileSupport(identity, [control]);
    return !control.revoked;
  }
  const state = await server.socialCreateSession(id, peer);
  const session = state.sessions.find(
    each => each.id === id && each.owner === identity.publicKey && each.peer === peer,
  );
  const isSettled = Boolean(session && (session.revoked || session.hidden || session.declinedAt));
  if (isSettled) await reconcileTogether(identity, state);
  return !isSettled;
}

/** True when the peer has it already. */
async function transmit(chat: ChatCore, letter: SocialLetter): Promise<boolean> {
  const { id, title, text, mode, attachment, bundle, time } = letter;
  const voice = letter.voice && (await loadVoiceForSend(chat.identity, chat.peer, 'me', id, chat.historySignal()));
  const content = {
    title,
    text,
    mode,
    ...(attachment && { attachment }),
    ...(bundle && { bundle }),
    ...(voice && { voice }),
  };
  const packet = { ...chat.packet('social', content, id), time };
  if (attachment) return uploadFile(chat, letter, packet);
  await chat.transmit(packet);
  return false;
}
