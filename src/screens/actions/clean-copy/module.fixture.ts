import type { CleanCopyModule } from '@/native/clean-copy';
import { provideNativeModule } from '@/native/find-module.memory';
import { files } from '@/platform/files.memory';
import type { CleanCopyInput } from './session';

export const photo: CleanCopyInput = { uri: '', name: 'card.png', mime: 'image/png', bytes: new Uint8Array([1]) };
export const jpeg = new Uint8Array([0xff, 0xd8, 1, 0xff, 0xd9]);
export const size = { width: 2048, height: 1536 };

async function draw(_source: string, target: string) {
  await files.write(target, jpeg);
  return size;
}

/** A phone that draws the same photo each time and reads nothing on it, but for what is `changed`. */
export function installCleanCopy(changed: Partial<CleanCopyModule> = {}): void {
  const module: CleanCopyModule = {
    prepareImage: draw,
    recognizeText: async () => ({ blocks: [], languages: ['ru'], limitedLanguages: true }),
    renderImage: draw,
    cancel: async () => {},
    ...changed,
  };
  provideNativeModule('RivuCleanCopy', module);
}
