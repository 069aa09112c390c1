import { files } from '@/platform/files';

/** An address that a player can open, of any video of the app: also one that still arrives. Use it once, then `release`. */
export const openVideo = (uri: string): Promise<{ url: string; release: () => void }> => files.open(uri);
