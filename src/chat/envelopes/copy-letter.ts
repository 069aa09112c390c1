/*
 * Loads the file of a letter, and turns a letter into a draft with its title, text and media. The
 * draft is built from one list of media: the slices of a bundle, the single attachment or, when
 * there is no attachment, the voice recording. Loading needs `hub.identity` to be set, and a
 * cancelled signal also rules out the second try.
 */
import { decodeBase64, encodeMediaBase64, hex } from '@/core/crypto/codecs';
import { ORDINARY_VIDEO_MAX_BYTES } from '@/core/formats/attachment-limits';
import { type LoadedAttachment, loadAttachment } from '@/core/storage/media/attachment-store';
import { voiceFileName } from '@/core/storage/media/prepared-media-identity';
import { loadVoice } from '@/core/storage/media/voice-store';
import type { FilledDraft } from '@/model/envelopes/drafts/draft-repository';
import type { DescribedMedium } from '@/model/envelopes/social-bundle';
import type { SocialLetter } from '@/model/envelopes/social-letter';
import { randomBytes } from '@/platform/random';
import type { Messenger } from '../personal/messenger/messenger';
import { finishSecureSocialAttachment } from '../personal/reception/secure-files';

type Medium = DescribedMedium & { data: Uint8Array };

/** The file of a letter. One from a secure chat is fetched again when this device has lost it. */
export async function loadSocialAttachment(
  hub: Messenger,
  letter: SocialLetter,
  signal?: AbortSignal,
): Promise<LoadedAttachment> {
  const { peer, from, id, attachment, secureMedia } = letter;
  if (!attachment) throw new Error('В конверте нет вложения.');
  const load = () => loadAttachment(hub.identity!, peer, from, id, attachment, signal);
  // There is one retry only: if the second load fails too, that failure goes to the caller.
  // Without `secureMedia` or a known dialog the first failure is thrown on as it is.
  return load().catch(async failure => {
    const dialog = hub.dialogs.get(peer);
    if (signal?.aborted || !secureMedia || !dialog) throw failure;
    await finishSecureSocialAttachment(dialog.conversation, letter);
    return load();
  });
}

/** Makes a draft of a letter, with all its media. */
export async function prepareMailboxDraftCopy(
  hub: Messenger,
  letter: SocialLetter,
  recipient: string,
  signal?: AbortSignal,
): Promise<FilledDraft> {
  const { title, text } = letter;
  const media = await mediaOf(hub, letter, signal);
  // `assets` and `payloads` come from the same list, so one index means the same medium in both.
  // `bytes` is counted from the data itself.
  const assets = media.map(({ data, ...medium }) => ({ ...medium, id: hex(randomBytes(16)), bytes: data.length }));
  return {
    draft: { version: 1, peer: recipient, peerChosen: recipient !== '', title, text, assets },
    payloads: media.map(({ data }) => encodeMediaBase64(data)),
  };
}

async function mediaOf(hub: Messenger, letter: SocialLetter, signal?: AbortSignal): Promise<Medium[]> {
  const { peer, from, id, attachment, bundle, voice } = letter;
  if (attachment) {
    // Judged by the stated size, so that too large a file is refused before it is loaded.
    if (attachment.bytes > ORDINARY_VIDEO_MAX_BYTES) throw new Error('До 10 вложений, не более 100 МБ вместе.');
    const { bytes: file } = await loadSocialAttachment(hub, letter, signal);
    if (bundle) {
      // Offset 300 with 200 bytes gives bytes 300 to 499. `subarray` shares the file's memory, so
      // writing to a slice would change the file.
      return bundle.map(({ offset, bytes, ...medium }) => ({ ...medium, data: file.subarray(offset, offset + bytes) }));
    }
    const { name, mime, kind, roundVideo } = attachment;
    return [{ name, mime, kind, ...(roundVideo && { videoShape: 'round' }), data: file }];
  }
  if (!voice) return [];
  const { mime, duration, base64 } = await loadVoice(hub.identity!, peer, from, id, signal, voice);
  return [{ name: voiceFileName(mime), mime, kind: 'audio', duration, data: decodeBase64(base64) }];
}
