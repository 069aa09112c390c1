import { isRecord, isTextWithin } from '@/basics/record-checks';
import { isModestPicture } from '@/core/formats/profile-fields';
import { safeWebUrl } from '../links/safe-web-url';
import { maybeWords, webLinks } from '../links/web-links';

export type LinkPreview = {
  /** The address in the message, never the one that the server names. */
  url: string;
  title: string;
  description: string;
  /** A data URL. */
  image?: string;
};

const LONGEST_IMAGE = 700_000;
const IMAGE = /^data:image\/(?:png|jpeg|webp);base64,[a-z0-9+/]+=*$/i;

/** Only the first address of a text gets a preview. The server is asked what stands there, and mustn't learn of mere words. */
export function firstPreviewUrl(text: string): string | undefined {
  return webLinks(text).find(link => !maybeWords(link))?.url;
}

/** What the server found at `url`; null for an answer that is about something else, or says nothing. */
export function parseLinkPreview(value: unknown, url: string): LinkPreview | null {
  if (!isRecord(value) || !isTextWithin(value.title, 0, 180) || !isTextWithin(value.description, 0, 360)) return null;
  const [asked, answered] = [safeWebUrl(url), safeWebUrl(value.url)].map(address => address?.split('#')[0]);
  if (!asked || asked !== answered) return null;
  const { title, description, image } = value;
  const hasImage =
    typeof image === 'string' && image.length <= LONGEST_IMAGE && IMAGE.test(image) && isModestPicture(image);
  if (!title && !description && !hasImage) return null;
  return { url, title, description, ...(hasImage && { image }) };
}
