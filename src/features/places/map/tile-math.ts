import { within } from '@/basics/within';
import { MAP_TILE_ORIGIN } from '@/net/deployment';

export type MapPoint = { readonly latitude: number; readonly longitude: number };

/** One picture of the map, where it lies in the view. */
type MapTile = {
  /** Its place in the grid, which goes on beyond the date line: there the same picture is drawn again. */
  readonly column: number;
  readonly row: number;
  readonly key: string;
  readonly url: string;
  readonly left: number;
  readonly top: number;
  readonly size: number;
};

export const TILE_SIZE = 256;
/** Up to here the world is a square. */
const NORTHERN_EDGE = 85.05112878;

export const worldSize = (zoom: number): number => TILE_SIZE * 2 ** zoom;

/** Where a point lies on the map of the whole world. */
export function mapPixel(latitude: number, longitude: number, zoom: number): { x: number; y: number } {
  const world = worldSize(zoom);
  const sine = Math.sin((within(latitude, -NORTHERN_EDGE, NORTHERN_EDGE) * Math.PI) / 180);
  const y = (0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI)) * world;
  return { x: wrapped(((longitude + 180) / 360) * world, world), y: within(y, 0, world) };
}

export function mapCoordinate(x: number, y: number, zoom: number): MapPoint {
  const world = worldSize(zoom);
  return {
    latitude: (Math.atan(Math.sinh(Math.PI * (1 - (2 * within(y, 0, world)) / world))) * 180) / Math.PI,
    longitude: (wrapped(x, world) / world) * 360 - 180,
  };
}

/** What covers a view with this point in its middle. */
export function visibleMapTiles(
  latitude: number,
  longitude: number,
  zoom: number,
  width: number,
  height: number,
): MapTile[] {
  const level = Math.floor(zoom);
  const size = TILE_SIZE * 2 ** (zoom - level);
  const centre = mapPixel(latitude, longitude, zoom);
  const left = centre.x - width / 2;
  const top = centre.y - height / 2;
  const count = 2 ** level;
  const tiles: MapTile[] = [];
  const lastRow = Math.min(count - 1, Math.floor((top + height) / size));
  for (let row = Math.max(0, Math.floor(top / size)); row <= lastRow; row++) {
    for (let column = Math.floor(left / size); column <= Math.floor((left + width) / size); column++) {
      tiles.push({
        column,
        row,
        key: `${level}/${column}/${row}`,
        url: `${MAP_TILE_ORIGIN}/${level}/${wrapped(column, count)}/${row}.png`,
        left: column * size - left,
        top: row * size - top,
        size,
      });
    }
  }
  return tiles;
}

const wrapped = (value: number, size: number) => ((value % size) + size) % size;
