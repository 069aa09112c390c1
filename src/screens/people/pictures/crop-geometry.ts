import type { Size } from '@/basics/fitted-size';
import { within } from '@/basics/within';

/** What a picture is for. It decides the shape that is cut out of it. */
export type PhotoVariant = 'avatar' | 'cover' | 'wallpaper';

/** Which part of a photo is taken. */
export type PhotoCrop = {
  /** 1: the largest part of the wanted shape; 2: half as wide and high. */
  zoom: number;
  /** Where its middle lies, as a fraction of the photo's sides. */
  centerX: number;
  centerY: number;
};

/** In whole points of the photo. */
export type PhotoCropRect = Size & { originX: number; originY: number };

export const PHOTO_CROP_MAX_ZOOM = 8;

/** Width by height. */
export const PHOTO_CROP_ASPECT: { readonly [Variant in PhotoVariant]: number } = {
  avatar: 1,
  cover: 1000 / 360,
  wallpaper: 9 / 16,
};

export const initialPhotoCrop = (): PhotoCrop => ({ zoom: 1, centerX: 0.5, centerY: 0.5 });

const finite = (value: number, otherwise: number) => (Number.isFinite(value) ? value : otherwise);

/** Brings the part back into the photo. */
export function clampPhotoCrop(photo: Size, variant: PhotoVariant, crop: PhotoCrop): PhotoCrop {
  const zoom = within(finite(crop.zoom, 1), 1, PHOTO_CROP_MAX_ZOOM);
  const { width, height } = cropSize(photo, variant, zoom);
  const halfX = width / (2 * photo.width);
  const halfY = height / (2 * photo.height);
  return {
    zoom,
    centerX: within(finite(crop.centerX, 0.5), halfX, 1 - halfX),
    centerY: within(finite(crop.centerY, 0.5), halfY, 1 - halfY),
  };
}

export function cropPhotoRect(photo: Size, variant: PhotoVariant, crop: PhotoCrop): PhotoCropRect {
  const { zoom, centerX, centerY } = clampPhotoCrop(photo, variant, crop);
  const size = cropSize(photo, variant, zoom);
  const [mostX, mostY] = [Math.floor(photo.width), Math.floor(photo.height)];
  const width = within(Math.round(size.width), 1, mostX);
  const height = within(Math.round(size.height), 1, mostY);
  return {
    originX: within(Math.round(centerX * photo.width - width / 2), 0, mostX - width),
    originY: within(Math.round(centerY * photo.height - height / 2), 0, mostY - height),
    width,
    height,
  };
}

/** The photo follows a finger that moves by `dx` and `dy` over a frame of that size. */
export function panPhotoCrop(
  photo: Size,
  variant: PhotoVariant,
  crop: PhotoCrop,
  dx: number,
  dy: number,
  frame: Size,
): PhotoCrop {
  const before = clampPhotoCrop(photo, variant, crop);
  if (!(frame.width > 0 && frame.height > 0)) return before;
  const { width, height } = cropSize(photo, variant, before.zoom);
  return clampPhotoCrop(photo, variant, {
    zoom: before.zoom,
    centerX: before.centerX - (finite(dx, 0) * width) / (frame.width * photo.width),
    centerY: before.centerY - (finite(dy, 0) * height) / (frame.height * photo.height),
  });
}

/** What lies under the focus, a point of the frame as fractions of its sides, stays there. */
export function zoomPhotoCrop(
  photo: Size,
  variant: PhotoVariant,
  crop: PhotoCrop,
  zoom: number,
  focus = { x: 0.5, y: 0.5 },
): PhotoCrop {
  const before = clampPhotoCrop(photo, variant, crop);
  const after = clampPhotoCrop(photo, variant, { ...before, zoom });
  const [large, small] = [cropSize(photo, variant, before.zoom), cropSize(photo, variant, after.zoom)];
  const offset = (value: number) => within(finite(value, 0.5), 0, 1) - 0.5;
  return clampPhotoCrop(photo, variant, {
    zoom: after.zoom,
    centerX: before.centerX + (offset(focus.x) * (large.width - small.width)) / photo.width,
    centerY: before.centerY + (offset(focus.y) * (large.height - small.height)) / photo.height,
  });
}

/** Where the whole photo is drawn so that a frame of the wanted shape shows just this part. */
export function photoCropLayout(
  photo: Size,
  variant: PhotoVariant,
  crop: PhotoCrop,
  frame: Size,
): Size & { left: number; top: number } {
  const { zoom, centerX, centerY } = clampPhotoCrop(photo, variant, crop);
  const scale = Math.max(frame.width / photo.width, frame.height / photo.height) * zoom;
  if (!(frame.width > 0 && frame.height > 0 && Number.isFinite(scale))) return { left: 0, top: 0, width: 0, height: 0 };
  const [width, height] = [photo.width * scale, photo.height * scale];
  return { left: frame.width / 2 - centerX * width, top: frame.height / 2 - centerY * height, width, height };
}

function cropSize({ width, height }: Size, variant: PhotoVariant, zoom: number): Size {
  if (!(Number.isFinite(width) && Number.isFinite(height) && width >= 1 && height >= 1)) {
    throw new Error('Не удалось определить размер фотографии.');
  }
  const aspect = PHOTO_CROP_ASPECT[variant];
  const wide = Math.min(width, height * aspect) / zoom;
  return { width: wide, height: wide / aspect };
}
