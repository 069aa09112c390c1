import { hex } from '@/core/crypto/codecs';
import type { FilledDraft } from '@/model/letters/drafts/draft-repository';
import type { SocialLetter } from '@/model/letters/social-letter';
import { randomBytes } from '@/platform/random';
import type { Messenger } from '../personal/messenger/messenger';
import { readLetterMedia } from './letter-media';

/** Makes a draft of a letter, with all its media. */
export async function prepareMailboxDraftCopy(
  hub: Messenger,
  letter: SocialLetter,
  recipient: string,
  signal?: AbortSignal,
): Promise<FilledDraft> {
  const { title, text } = letter;
  const media = await readLetterMedia(hub, letter, signal);
  const assets = media.map(({ data, ...medium }) => ({ ...medium, id: hex(randomBytes(16)), bytes: data.length }));
  return {
    draft: { version: 1, peer: recipient, peerChosen: recipient !== '', title, text, assets },
    payloads: media.map(({ data }) => data),
  };
}
