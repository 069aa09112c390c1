import { ImageManipulator, SaveFormat } from 'expo-image-manipulator';
import { createVideoPlayer } from 'expo-video';
import type { Size } from '@/basics/fitted-size';
import { files } from './files';

/** The very first picture is often black. */
const AT_SECONDS = 0.5;

/** Writes a picture of a phone's video to `target`, with sides of `edge` points at most. */
export async function saveVideoStill(uri: string, target: string, edge: number): Promise<Size> {
  // Each holds memory, or a decoder, until it's released.
  const held: { release(): void }[] = [];
  const hold = <Held extends { release(): void }>(one: Held): Held => {
    held.push(one);
    return one;
  };
  try {
    const player = hold(createVideoPlayer(uri));
    const limits = { maxWidth: edge, maxHeight: edge };
    const [still] = await player
      .generateThumbnailsAsync([AT_SECONDS], limits)
      // It's over by then.
      .catch(() => player.generateThumbnailsAsync([0], limits));
    const drawn = hold(await hold(ImageManipulator.manipulate(hold(still!))).renderAsync());
    const { uri: saved } = await drawn.saveAsync({ format: SaveFormat.JPEG, compress: 0.85 });
    await files.move(saved, target);
    return { width: drawn.width, height: drawn.height };
  } finally {
    for (const one of held) one.release();
  }
}
