import type { Size } from '@/basics/fitted-size';
import type { PhotoPoint } from '@/core/formats/photo-point';
import type { LoupeLook, LoupeMarkerLook } from '../looks/marker-looks';

const LARGEST = 320;
const EDGE = 10;

/** What of a loupe stays the same while the point moves. `photo` is the size in which the photo is drawn. */
export function loupeSizes(photo: Size, look: LoupeLook | undefined) {
  const width = look
    ? Math.min(photo.width * look.share, photo.height * 0.86, LARGEST)
    : Math.min(186, photo.width * 0.46, photo.height * 0.64);
  const scale = look ? width / (2 * look.rim.radiusX) : 1;
  const magnified = look ? 1.55 : 2.2;
  return {
    photo,
    look,
    scale,
    lens: { width, height: look ? 2 * look.rim.radiusY * scale : width },
    picture: { width: photo.width * magnified, height: photo.height * magnified },
  };
}

export type LoupeSizes = ReturnType<typeof loupeSizes>;

/** Where the lens lies on the photo, and where the larger photo lies in it: the point is always in its middle. */
export function loupeView({ x, y }: PhotoPoint, { photo, look, scale, lens, picture }: LoupeSizes) {
  const place = look
    ? rimInside({ x: x * photo.width, y: y * photo.height }, photo, look.rim, lens, scale)
    : aside(x, photo, lens);
  return { ...place, left: lens.width / 2 - x * picture.width, top: lens.height / 2 - y * picture.height };
}

/** Over the point, as far as the whole rim stays on the photo. */
function rimInside(point: { x: number; y: number }, photo: Size, rim: LoupeLook['rim'], lens: Size, scale: number) {
  const middle = (at: number, half: number, end: number) => Math.max(half, Math.min(at, end));
  return {
    x: middle(point.x, lens.width / 2, photo.width - (rim.width - rim.x) * scale) - lens.width / 2,
    y: middle(point.y, lens.height / 2, photo.height - (rim.height - rim.y) * scale) - lens.height / 2,
  };
}

/** In the upper corner away from the point. */
function aside(x: number, photo: Size, lens: Size) {
  return { x: x > 0.5 ? EDGE : photo.width - EDGE - lens.width, y: 6 };
}

/** Where the head of the marker stands, from the point: it stays on the photo. */
export function loupeHead(tip: { x: number; y: number }, { photo, scale }: LoupeSizes, marker: LoupeMarkerLook) {
  const [radius, stem, lean] = [marker.radius, marker.stem, marker.lean].map(size => size * scale) as [
    number,
    number,
    number,
  ];
  const x = Math.max(radius + 2, Math.min(tip.x + lean, photo.width - radius - 2));
  const y = tip.y - stem - radius > 1 ? tip.y - stem : Math.min(photo.height - radius - 2, tip.y + stem);
  return { dx: x - tip.x, dy: y - tip.y };
}
