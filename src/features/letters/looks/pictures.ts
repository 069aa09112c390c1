import { artwork } from '@/platform/artwork';

/** The pictures of letters, by what they are for. */
export const envelopeArtwork = (name: string) => artwork(`envelope-themes/${name}`);
export const buttonArt = (name: string) => artwork(`envelope-reference/buttons/${name}`);
export const supportArt = (name: string) => artwork(`envelope-reference/support/${name}`);
export const jointArt = (name: string) => artwork(`envelope-reference/together/${name}`);
