/*
 * Uploads the file of a message in sealed parts, so that a broken attempt can be continued. The
 * audience is checked first, then a draft with the file's description is stored or found again,
 * and only then does the relay hear of it. `start` tells which parts it has, the missing ones are
 * sealed and sent, and `commit` ends the upload. The draft must be stored before the first part
 * leaves: later attempts have to seal with the same description.
 */
import { throwIfAborted } from '@/basics/abort';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { decodeBase64, digestFile } from '@/core/crypto/codecs';
import { secureMediaCipher } from '@/core/crypto/group-media-cipher';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { supportsFilePartBinary } from '@/core/formats/file-part-batch';
import { uploadMediaParts } from '@/core/formats/part-pipelines';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import {
  createSecureMedia,
  parseSecureMedia,
  SECURE_MEDIA_PART_BYTES,
  type SecureMedia,
  sealSecureMediaPart,
} from '@/core/formats/secure-media';
import { parseVoiceMetadata, type VoiceMessage, type VoiceMetadata } from '@/core/formats/voice-message';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { mediaDraftKey } from './media-draft';
import { chatFailure } from './target';

/** What a file was begun with: a later attempt goes on with the same key, for the same audience. */
type MediaDraft = { media: SecureMedia; checkpoint: SecureCheckpoint };

const CANCELLED = 'Загрузка отменена.';
const FILES = '/api/secure-messaging/v3/files/';

/** What a secure file is uploaded with besides its bytes. `acknowledged` hears how many bytes the server has by now. */
export type SecureUploadOptions = {
  readonly mediaKind?: 'video';
  readonly acknowledged?: (bytes: number) => void;
  readonly signal?: AbortSignal | undefined;
};

/**
 * Uploads the file of a message. `present` is the audience of the chat by now, `pinned` the one for which the message was
 * written.
 */
export async function uploadSecureFile(
  relay: ServerClient,
  identity: Identity,
  id: string,
  bytes: Uint8Array,
  pinned: SecureCheckpoint,
  present: SecureCheckpoint,
  options: SecureUploadOptions = {},
): Promise<SecureMedia> {
  const { room, device, policyDigest } = present;
  // The epoch isn't compared: a later one with the same policy digest still passes.
  if (pinned.room !== room || pinned.device !== device || pinned.policyDigest !== policyDigest) {
    throw new Error('Состав получателей черновика изменился. Проверьте участников и отправьте файл заново.');
  }
  const { media, checkpoint } = await beginDraft(identity, id, bytes, present);
  // The draft may come from an earlier attempt, made for an audience that has changed since.
  // Pinned and present can agree with each other and still differ from it.
  if (checkpoint.device !== device || checkpoint.policyDigest !== policyDigest) {
    throw new Error('Состав чата изменился. Отправьте файл заново после проверки участников.');
  }
  // Goes up with the checkpoint of the draft, so a continued upload names the epoch it was begun
  // with.
  await upload(relay, media, checkpoint, bytes, options);
  return media;
}

/** Uploads a recording that is too long to travel inside its message. Gives what the message has in its place. */
export async function uploadSecureVoice(
  relay: ServerClient,
  identity: Identity,
  id: string,
  voice: VoiceMessage,
  pinned: SecureCheckpoint,
  present: SecureCheckpoint,
  signal?: AbortSignal,
): Promise<{ voice: VoiceMetadata; secureMedia: SecureMedia }> {
  const bytes = decodeBase64(voice.base64);
  try {
    const secureMedia = await uploadSecureFile(relay, identity, id, bytes, pinned, present, { signal });
    return { voice: parseVoiceMetadata(voice), secureMedia };
  } finally {
    // The decoded copy belongs to this function and is wiped whether the upload succeeds or not.
    bytes.fill(0);
  }
}

async function beginDraft(
  identity: Identity,
  id: string,
  bytes: Uint8Array,
  checkpoint: SecureCheckpoint,
): Promise<MediaDraft> {
  const { room, device: senderDevice } = checkpoint;
  const digest = await digestFile(bytes);
  const media = createSecureMedia({ id, room, senderDevice, bytes: bytes.length, digest }, randomBytes);
  const key = mediaDraftKey(identity.publicKey, room, id);
  // The description made above counts only if none is stored under this key. Otherwise the stored
  // one comes back, and the new one is dropped.
  const stored = await attachmentBlobs.getOrSet(key, encryptLocal({ media, checkpoint }, identity, randomBytes));
  const draft = decryptLocal(stored, identity);
  if (!isRecord(draft)) throw chatFailure();
  const begun = { media: parseSecureMedia(draft.media), checkpoint: parseSecureChatCheckpoint(draft.checkpoint) };
  // The key is made of owner, room and message id and says nothing of the content. Comparing the
  // digest keeps other bytes from being sealed under the description of an earlier file.
  if (begun.media.id !== id || begun.media.room !== room || begun.media.digest !== digest) {
    throw new Error('Сохранённая отправка относится к другому файлу.');
  }
  return begun;
}

/** Sends what the server lacks of a file. */
async function upload(
  relay: ServerClient,
  media: SecureMedia,
  { epoch, policyDigest }: SecureCheckpoint,
  bytes: Uint8Array,
  { mediaKind, acknowledged, signal }: SecureUploadOptions,
): Promise<void> {
  const { id, room, parts, senderDevice: device } = media;
  const file = { room, device, id };
  const post = (step: string, body: object, stepSignal = signal) => {
    throwIfAborted(stepSignal, CANCELLED);
    return relay.secureMessagingRequest(FILES + step, { ...file, ...body }, stepSignal);
  };
  const started = await post('start', {
    ...{ epoch, policyDigest, bytes: bytes.length, parts },
    ...(mediaKind && { mediaKind }),
  });
  const uploaded: unknown = isRecord(started) && started.uploaded;
  // The list decides what is skipped, so it is checked whole: for a file of three parts an index
  // of 3 fails the upload.
  if (!isRecord(started) || !Array.isArray(uploaded) || !uploaded.every(part => isIntegerWithin(part, 0, parts - 1))) {
    throw chatFailure();
  }
  // With four parts, of which 0 and 2 are uploaded, this gives 1 and 3.
  const missing = Array.from({ length: parts }, (_, part) => part).filter(part => !uploaded.includes(part));
  let total = 0;
  const count = (part: number) => {
    // The last part is usually shorter. For a file of two and a half parts, part 2 adds only the
    // remaining half.
    total += Math.min(SECURE_MEDIA_PART_BYTES, bytes.length - part * SECURE_MEDIA_PART_BYTES);
    acknowledged?.(total);
  };
  // A set, as a part that is listed twice would otherwise count twice in the total.
  for (const part of new Set(uploaded)) count(part);
  const isBinary = supportsFilePartBinary(started.filePartBinary);
  // A file that is already committed needs no parts; only the commit below is repeated.
  if (started.committed !== true) {
    await uploadMediaParts(missing.length, signal, async (at, runSignal) => {
      // `at` counts through the missing parts, not those of the file: when 1 and 3 are missing,
      // `at` 1 is part 3.
      const index = missing[at]!;
      const start = index * SECURE_MEDIA_PART_BYTES;
      // A view into the file, not a copy; at the end of the file it is cut to what is left.
      const clear = bytes.subarray(start, start + SECURE_MEDIA_PART_BYTES);
      const box = await sealSecureMediaPart(media, index, clear, randomBytes, secureMediaCipher);
      // Sealing takes time, and the run may have been stopped meanwhile.
      throwIfAborted(runSignal, CANCELLED);
      if (isBinary) await relay.secureFilePartBinary(room, device, id, index, box, runSignal);
      else await post('part', { index, ...box }, runSignal);
      // Counted only once the relay has answered, so the total never includes a part still on its
      // way.
      count(index);
    });
  }
  await post('commit', {});
}
