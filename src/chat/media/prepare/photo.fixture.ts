import { files } from '@/platform/files.memory';
import { classifyPicked, type PickedFile } from './picked-file';

/** The start of a JPEG of this size, and then nothing that could be seen. */
export function jpeg(width: number, height: number, bytes: number): Uint8Array {
  const content = new Uint8Array(bytes).fill(1);
  content.set([0xff, 0xd8, 0xff, 0xc0, 0, 17, 8, height >> 8, height & 255, width >> 8, width & 255, 3]);
  return content;
}

export async function pickedFile(name: string, content: Uint8Array): Promise<PickedFile> {
  const uri = `${files.cache}picked-${name}`;
  await files.write(uri, content);
  return { id: uri, uri, name, size: content.length, ...classifyPicked(name) };
}

/** The photos, videos and files in the cache folder. */
export const cached = () => [...files.held.keys()].filter(uri => uri.startsWith(files.cache) && !uri.endsWith('.json'));
