import { isIntegerWithin } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { classifyPicked, discardPicked, type PickedFile } from '@/chat/media/prepare/picked-file';
import { createTemporaryFile, NO_ROOM } from '@/chat/media/prepare/temporary-file';
import { FILE_MAX_BYTES } from '@/core/formats/attachment';
import {
  attachmentSizeError,
  attachmentSourceMaxBytes,
  attachmentSourceSizeError,
  ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES,
} from '@/core/formats/attachment-limits';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { temporaryCacheUnusedBytes, temporaryCacheWritableBytes } from '@/core/storage/cache/temporary-cache';
import { androidRuntime, type GalleryItem, type RetainedVideo } from '@/native/android-runtime';
import { mediaPicker, type OnUnusable } from '@/platform/media-picker';
import { colors } from '@/ui/theme/themed-styles';

/** The most that people pick at once. */
export const MOST_PICKED = 4;
export const BATCH_TOO_LARGE = 'Общий размер выбранных исходников — не больше 2 ГБ.';

export type GalleryChoice = {
  limit?: number;
  imagesOnly?: boolean;
  /** They are compressed before they are sent, so that videos may be large. */
  sources?: boolean;
  /** What is left for the sources that are picked for one message. */
  sourceBudget?: number;
  /** Videos must be files of the app's own. */
  requireLocalVideo?: boolean;
  /** Told why not all of what was chosen is taken. */
  onLeftOut?: ((reason: string) => void) | undefined;
};

/** How large a file may be, and what people are told of a larger one. */
type Allowance = { bytes: number; tooLarge: string };

/**
 * Lets people choose photos and videos, and keeps a copy of each for them: all of them, or none with the reason. An empty
 * list: nothing was chosen.
 */
export async function pickNativeGallery(choice: GalleryChoice = {}): Promise<PickedFile[]> {
  const { sources = false, sourceBudget = ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES, requireLocalVideo = false } = choice;
  const limit = within(Math.trunc(choice.limit ?? MOST_PICKED), 1, MOST_PICKED);
  let left = Math.min(sourceBudget, ORDINARY_VIDEO_SOURCE_BATCH_MAX_BYTES);
  if (sources && !isIntegerWithin(left, 1)) throw new Error(BATCH_TOO_LARGE);

  const onUnusable = choice.onLeftOut && gatherReasons(choice.onLeftOut);
  const chosen = await choose(limit, choice, onUnusable);
  if (chosen.length > limit) onUnusable?.('', new Error('За раз можно отправить не больше 4 фото и видео.'));
  const picked: PickedFile[] = [];
  try {
    for (const item of chosen.slice(0, limit)) {
      const { mime, kind } = classifyPicked(item.name, item.mimeType);
      const most = sources
        ? { bytes: attachmentSourceMaxBytes(kind), tooLarge: attachmentSourceSizeError(kind) }
        : { bytes: FILE_MAX_BYTES, tooLarge: attachmentSizeError(kind, true) };
      if (kind !== 'video' && (item.size ?? 0) > most.bytes) throw new Error(most.tooLarge);
      const allowance = sources && left < most.bytes ? { bytes: left, tooLarge: BATCH_TOO_LARGE } : most;
      if (allowance.bytes < 1) throw new Error(BATCH_TOO_LARGE);
      const { uri, size } =
        sources && kind === 'video'
          ? await retainVideo(item, allowance, requireLocalVideo)
          : await copyItem(item, allowance);
      left -= size;
      picked.push({ id: uri, uri, name: item.name, size, mime, kind });
    }
    return picked;
  } catch (error) {
    for (const { uri } of picked) await discardPicked(uri);
    throw error;
  }
}

/** Says why not all of what was chosen is taken, in one text that grows: only the last one is seen. */
export function gatherReasons(tell: (reasons: string) => void): OnUnusable {
  const names = new Map<string, string>();
  return (name, failure) => {
    const reason = t(failureText(failure));
    const others = names.get(reason);
    names.set(reason, others ? `${others}, ${name}` : name);
    tell([...names].map(([reason, names]) => (names ? `${names}: ${reason}` : reason)).join('\n'));
  };
}

async function choose(
  limit: number,
  { sources, imagesOnly }: GalleryChoice,
  onUnusable: OnUnusable | undefined,
): Promise<GalleryItem[]> {
  const found = sources && !imagesOnly ? await androidRuntime().pickChatGallery?.(limit, galleryLooks()) : undefined;
  if (found) return found;
  const types = imagesOnly ? ['image/*'] : ['image/*', 'video/*'];
  return mediaPicker.pickFiles({ types, several: limit > 1, onUnusable });
}

async function copyItem(
  { uri, name, size = 0 }: GalleryItem,
  { bytes, tooLarge }: Allowance,
): Promise<{ uri: string; size: number }> {
  if (size > bytes) throw new Error(tooLarge);
  const room = isIntegerWithin(size, 1) ? size : bytes;
  return createTemporaryFile(room, async own => {
    const copy = await androidRuntime()
      .copyPickedMedia(uri, name, room)
      .catch((error: Error) => {
        // untranslated: how the phone begins to say it
        throw error.message.includes('Максимальный размер одного файла') ? new Error(tooLarge) : error;
      });
    own(copy.uri);
    if (!isIntegerWithin(copy.size, 0, room)) throw new Error(tooLarge);
    return copy;
  });
}

/** The phone keeps the video readable where it lies, or makes a copy when there is no other way. */
async function retainVideo(
  item: GalleryItem,
  allowance: Allowance,
  requireLocal: boolean,
): Promise<{ uri: string; size: number }> {
  const retain = async (reservedBytes: number) => {
    const runtime = androidRuntime();
    if (!runtime.retainPickedVideo) {
      throw new Error('Обновите Rivu: быстрая отправка видео недоступна в этой сборке.');
    }
    return runtime
      .retainPickedVideo(item.uri, item.name, allowance.bytes, requireLocal, reservedBytes)
      .catch((error: Error) => {
        // untranslated: how the phone begins to say it
        throw error.message.includes(attachmentSourceSizeError('video')) ? new Error(allowance.tooLarge) : error;
      });
  };
  const check = ({ uri, size, owned, needsCopy }: RetainedVideo) => {
    if (!size || needsCopy || (requireLocal && !(owned && uri.startsWith('file://')))) {
      throw new Error('Не удалось прочитать выбранное видео.');
    }
    if (!isIntegerWithin(size, 1, allowance.bytes)) throw new Error(allowance.tooLarge);
  };

  const first = await retain(0);
  const room = first.needsCopy ? await roomForCopy(item, first.size, allowance.bytes) : first.size;
  if (!first.needsCopy && !first.owned) {
    check(first);
    return first;
  }
  try {
    return await createTemporaryFile(room, async own => {
      const video = first.needsCopy ? await retain(room) : first;
      if (video.owned) own(video.uri);
      check(video);
      return video;
    });
  } catch (error) {
    // Without room for it, the copy that was made at once has no entry that would delete it.
    if (first.owned) await discardPicked(first.uri);
    throw error;
  }
}

async function roomForCopy({ uri }: GalleryItem, size: number, allowance: number): Promise<number> {
  const writable = await temporaryCacheWritableBytes('media');
  const cap = Math.min(allowance, writable);
  if (cap < 1) throw new Error(NO_ROOM);
  let room = size || cap;
  // To keep the most that it could need would push out what others hold.
  if (!size && cap > (await temporaryCacheUnusedBytes('media'))) {
    room = await androidRuntime().measurePickedVideo(uri, cap);
  }
  if (!isIntegerWithin(room, 1, writable)) throw new Error(NO_ROOM);
  return room;
}

/** The colours and texts of the phone's own gallery, which fills in the numbers. */
function galleryLooks(): { [key: string]: string } {
  return {
    surface: colors.surface,
    ink: colors.ink,
    accent: colors.blue,
    muted: colors.muted,
    'gallery.all': t('Все фото и видео'),
    'gallery.albums': t('Альбомы'),
    'gallery.back': t('Назад'),
    'gallery.system': t('Открыть системную галерею'),
    'gallery.loading': t('Загрузка…'),
    'gallery.limited': t('Доступна часть галереи · изменить доступ'),
    'gallery.allow': t('Разрешить доступ ко всем фото и видео'),
    'gallery.denied': t('Разрешите доступ или выберите файлы через меню ⋯'),
    'gallery.empty': t('В этом альбоме пока нет фото и видео'),
    'gallery.error': t('Не удалось открыть галерею. Выберите файлы через меню ⋯'),
    'gallery.cancel': t('Отмена'),
    'gallery.limit': t('Можно выбрать до {0} файлов'),
    'gallery.choose': t('Выберите фото или видео'),
    'gallery.attach': t('Прикрепить ({0})'),
    'gallery.systemError': t('Не удалось открыть системную галерею'),
    'gallery.photo': t('Фото'),
    'gallery.video': t('Видео'),
  };
}
