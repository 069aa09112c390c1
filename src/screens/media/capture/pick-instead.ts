/*
 * Lets a gallery file take the camera's place: the camera is released while people choose, then
 * either gets the picked file through `accept` or starts again. During a preview it is neither
 * released nor restarted, so cancelling or failing leaves the earlier picture as it was.
 */
import { discardPicked } from '@/chat/media/prepare/picked-file';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import { attachmentSizeError } from '@/core/formats/attachment-limits';
import { failureText } from '@/core/i18n/failure-text';
import { pickNativeGallery } from '../picking/gallery';
import type { Capture } from './use-capture';

/** Puts a photo or video from the gallery in the place of what the camera has taken, or would take. */
export async function pickInstead({ camera, isPreview, isShown, begin, fail }: Capture): Promise<void> {
  const endSystemUi = camera.beginSystemUi();
  if (!isPreview) camera.release();
  try {
    const [picked] = await pickNativeGallery({ limit: 1 });
    if (!picked) {
      if (isShown.current && !isPreview) camera.start();
      return;
    }
    const isTooLarge = picked.size > FILE_MAX_BYTES;
    // What was picked is already a copy made for us, so one that isn't accepted is deleted here.
    // If the screen has gone meanwhile, nobody is left to read a reason, and it ends without one.
    if (!isShown.current || isTooLarge || picked.kind === 'file') {
      await discardPicked(picked.uri);
      if (!isShown.current) return;
      throw new Error(isTooLarge ? attachmentSizeError(picked.kind, true) : 'Неподдерживаемый формат фотографии.');
    }
    begin();
    camera.accept(picked);
  } catch (error) {
    if (!isShown.current) return;
    if (!isPreview) camera.start();
    fail(failureText(error));
  } finally {
    endSystemUi();
  }
}
