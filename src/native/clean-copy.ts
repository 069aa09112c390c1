import { findNativeModule } from './find-module';
import { cleanCopyStandIn } from './stand-ins/clean-copy';

/** A rectangle in fractions of the picture's sides. */
export type PictureArea = { x: number; y: number; width: number; height: number };

/** Finds text on a photo and draws a copy with covered places. Addresses are those of files. */
export type CleanCopyModule = {
  /** Writes a JPEG of at most 2048 pixels on its longer side. Fails with "CLEAN_COPY_TOO_LARGE" for a photo beyond its means. */
  prepareImage(source: string, target: string): Promise<{ width: number; height: number }>;
  recognizeText(image: string): Promise<{
    blocks: { text: string; rect: PictureArea; confidence?: number }[];
    languages: string[];
    limitedLanguages: boolean;
  }>;
  /** `masks` holds four numbers for each covered place: x, y, width, height. */
  renderImage(image: string, target: string, masks: number[]): Promise<{ width: number; height: number }>;
  cancel(image: string): Promise<void>;
};

const find = () => findNativeModule<CleanCopyModule>('RivuCleanCopy') ?? cleanCopyStandIn;

/** False on a phone without the native module: nobody is offered a clean copy there. */
export const canMakeCleanCopies = () => find() !== null;

export function cleanCopyModule(): CleanCopyModule {
  const module = find();
  if (!module) throw new Error('The clean copy module is missing');
  return module;
}
