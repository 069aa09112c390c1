import { encodeBase64 } from '@/basics/base64';
import type { Size } from '@/basics/fitted-size';
import { classifyPicked, discardPicked } from '@/chat/media/prepare/picked-file';
import { createTemporaryFile } from '@/chat/media/prepare/temporary-file';
import { files } from '@/platform/files';
import type { PickedMedia } from '@/platform/media-picker';
import { newCacheFile } from '@/platform/new-cache-file';
import { type PictureOrder, pictures } from '@/platform/pictures';
import { pickNativeGallery } from '@/screens/media/picking/gallery';
import type { PhotoCropRect, PhotoVariant } from './crop-geometry';

/** What is shown to the user who cuts a photo. */
export type PhotoCropAsset = Size & {
  /** A smaller copy. `width` and `height` are those of the photo itself. */
  uri: string;
};

export type PhotoOrder = {
  variant: PhotoVariant;
  /** Gives the photo; without it people choose one. */
  take?: (() => Promise<PickedMedia[]>) | undefined;
  /** Asked after each wait: whether anybody still wants the photo. */
  isWanted: () => boolean;
  /** Lets the user choose the part; null when they gave up. */
  crop: (asset: PhotoCropAsset) => Promise<PhotoCropRect | null>;
};

const SOURCE_LIMIT = 12_000_000;
/** As many as the phones have whose photos are that small. Unfolded, more would fill the memory of a tab. */
const MOST_PIXELS = 64_000_000;
const PREVIEW_EDGE = 2048;
const WRONG_SOURCE = 'Выберите фото JPG, PNG или WebP размером до 12 МБ.';
const UNREADABLE = 'Не удалось прочитать фото.';
const TOO_LARGE = 'Фото получилось слишком большим. Выберите другое.';

/** `limit`: the data URL must be shorter. It is what the records take that keep these pictures. */
const OUTPUTS: { readonly [Variant in PhotoVariant]: { size: Size; quality: number; limit: number } } = {
  avatar: { size: { width: 320, height: 320 }, quality: 0.76, limit: 90_000 },
  cover: { size: { width: 1000, height: 360 }, quality: 0.78, limit: 400_000 },
  wallpaper: { size: { width: 720, height: 1280 }, quality: 0.65, limit: 400_000 },
};

/**
 * Lets the user choose or take a photo and cut it. Gives back a JPEG data URL of the size that its use wants, or nothing
 * when they gave up. Fails with a text for the user; no file stays in any case.
 */
export async function pickPhoto({ variant, take, isWanted, crop }: PhotoOrder): Promise<string | undefined> {
  const held: string[] = [];
  const draw = async (source: string, room: number, order: Omit<PictureOrder, 'mostPixels'>) => {
    const target = newCacheFile('.jpg');
    held.push(target);
    const drawn = await createTemporaryFile(room, own => {
      own(target);
      return pictures.redraw(source, target, { ...order, mostPixels: MOST_PIXELS }).catch(explain);
    });
    return { ...drawn, uri: target };
  };
  try {
    const source = await (take ? taken(take) : choosePhoto());
    if (!source) return undefined;
    held.push(source.uri);
    if (!isWanted()) return undefined;
    const size = source.size || ((await files.info(source.uri).catch(() => null))?.size ?? 0);
    if (size > SOURCE_LIMIT || classifyPicked(source.name, source.mime).kind !== 'image') throw new Error(WRONG_SOURCE);

    const preview = await draw(source.uri, 4_000_000, { fit: PREVIEW_EDGE, quality: 0.92 });
    if (!isWanted()) return undefined;
    const part = await crop({ uri: preview.uri, ...preview.source });
    if (!part || !isWanted()) return undefined;

    const output = OUTPUTS[variant];
    const { originX: x, originY: y, width, height } = part;
    const cut = await draw(source.uri, 1_000_000, {
      cut: { x, y, width, height },
      fit: output.size,
      quality: output.quality,
    });
    const photo = `data:image/jpeg;base64,${encodeBase64(await files.read(cut.uri))}`;
    if (photo.length >= output.limit) throw new Error(TOO_LARGE);
    return photo;
  } finally {
    for (const uri of held) await discardPicked(uri);
  }
}

type Source = { uri: string; name: string; mime?: string | undefined; size?: number | undefined };

async function choosePhoto(): Promise<Source | undefined> {
  return (await pickNativeGallery({ limit: 1, imagesOnly: true }))[0];
}

async function taken(take: () => Promise<PickedMedia[]>): Promise<Source | undefined> {
  const [photo] = await take();
  return photo && { ...photo, mime: photo.mimeType };
}

function explain(failure: Error): never {
  if (failure.message === 'PICTURE_TOO_LARGE') throw new Error(TOO_LARGE);
  if (failure.message === 'PICTURE_UNREADABLE') throw new Error(UNREADABLE);
  throw failure;
}
