import { withoutNotes } from '@/basics/photo-notes';
import { files } from '@/platform/files';
import { pictures } from '@/platform/pictures';
import type { PreparationModule } from '../media-module';
import { BEYOND_LIMITS, FAILED, runPreparation, sizeOf } from './preparations';

const UNSUPPORTED = 'Сжатие этого файла недоступно на этом устройстве. Файл не отправлен.';

export const photoStandIn: Pick<PreparationModule, 'prepareImageWithLimit'> = {
  prepareImageWithLimit: (key, source, { mime, maxEdge, maxPixels, quality, inputMaxBytes, outputMaxBytes }) =>
    runPreparation(key, '.jpg', async target => {
      const sourceBytes = await sizeOf(source);
      if (sourceBytes > inputMaxBytes) throw new Error(BEYOND_LIMITS);
      const header = await pictures.inspect(source);
      if (!header || sameKind(header.mime) !== sameKind(mime)) throw new Error(UNSUPPORTED);
      const drawn = await pictures
        .redraw(source, target, { mostPixels: maxPixels, fit: maxEdge, quality })
        .catch((error: Error) => {
          // People are told what to do then.
          if (/no space left/i.test(error.message)) throw error;
          throw new Error(error.message === 'PICTURE_TOO_LARGE' ? BEYOND_LIMITS : FAILED);
        });
      const isSmallEnough = Math.max(header.width, header.height) <= maxEdge;
      if (drawn.isBlackened && isSmallEnough && sourceBytes <= outputMaxBytes) {
        await files.remove(target);
        return { ...drawn.source, uri: source, mime, retainedOriginal: true };
      }
      let bytes = await sizeOf(target);
      if (bytes >= sourceBytes && header.mime === 'image/jpeg' && isSmallEnough) {
        // Callers would rather send the source, with the place in it.
        const bare = withoutNotes(await files.read(source));
        if (bare) {
          await files.write(target, bare);
          bytes = bare.length;
        }
      }
      if (bytes > outputMaxBytes) throw new Error(BEYOND_LIMITS);
      return { ...drawn.source, uri: target, mime: 'image/jpeg', retainedOriginal: false };
    }),
};

/** The two names of one format. */
const sameKind = (mime: string) => (mime === 'image/heif' ? 'image/heic' : mime);
