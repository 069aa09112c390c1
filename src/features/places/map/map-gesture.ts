import { within } from '@/basics/within';
import { gripOf } from '@/screens/media/viewer/zoom-model';
import { type MapPoint, mapCoordinate, mapPixel } from './tile-math';

/** What a map shows: the point in its middle, and how near. */
export type MapView = { readonly centre: MapPoint; readonly zoom: number };

type Finger = { readonly x: number; readonly y: number };

const [FURTHEST, NEAREST] = [2, 19];

export const boundZoom = (zoom: number): number => within(zoom, FURTHEST, NEAREST);

/** Lets the map follow one finger, or two that also draw it near. */
export function createMapGesture() {
  let start: (ReturnType<typeof gripOf> & MapView) | undefined;
  return {
    /** Gives what is to be shown now. Another number of fingers begins anew, without a jump. */
    move(fingers: readonly Finger[], shown: MapView): MapView {
      const now = gripOf(fingers);
      if (start?.fingers !== now.fingers) {
        start = { ...now, ...shown };
        return shown;
      }
      const { centre, anchor, distance } = start;
      const zoom = distance > 0 ? boundZoom(start.zoom + Math.log2(Math.max(1, now.distance) / distance)) : start.zoom;
      const { x, y } = mapPixel(centre.latitude, centre.longitude, zoom);
      return { centre: mapCoordinate(x - now.anchor.x + anchor.x, y - now.anchor.y + anchor.y, zoom), zoom };
    },
    end() {
      start = undefined;
    },
  };
}
