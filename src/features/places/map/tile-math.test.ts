/*
 * Checks the sums between coordinates, world pixels and tiles, mostly where they are delicate: at
 * the date line, near the poles and at zooms between two levels.
 */
import { expect, test } from 'vitest';
import { mapCoordinate, mapPixel, visibleMapTiles } from './tile-math';

test('the world is a square that goes on beyond the date line', () => {
  expect(mapPixel(0, 0, 0)).toEqual({ x: 128, y: 128 });
  const [northWest, southEast] = [mapPixel(85.05112878, -180, 1), mapPixel(-90, 180, 1)];
  // At zoom 1 the world is 512 wide. Longitude 180 wraps from 512 to 0, while latitude −90 is held
  // at the lower edge, 512.
  expect([northWest.x, Math.round(northWest.y), southEast.x, Math.round(southEast.y)]).toEqual([0, 0, 0, 512]);
  for (const [latitude, longitude] of [
    [55.75, 37.62],
    [-84, -179.9],
  ] as const) {
    const { x, y } = mapPixel(latitude, longitude, 15.3);
    const back = mapCoordinate(x, y, 15.3);
    expect(back.latitude).toBeCloseTo(latitude, 8);
    expect(back.longitude).toBeCloseTo(longitude, 8);
  }
});

test('a view is covered without gaps, at the date line and at the poles too', () => {
  for (const [latitude, longitude, zoom] of [
    [55.75, 37.62, 15],
    [55.75, 37.62, 15.5],
    [0, 179.999, 15],
    [85, 0, 2],
  ] as const) {
    const tiles = visibleMapTiles(latitude, longitude, zoom, 320, 230);
    expect(new Set(tiles.map(({ key }) => key)).size).toBe(tiles.length);
    // Of the first tile just the left is checked: at latitude 85 the top row begins about 113
    // below the view's upper edge.
    const [first, last] = [tiles[0]!, tiles.at(-1)!];
    expect(first.left).toBeLessThanOrEqual(0);
    expect(last.left + last.size).toBeGreaterThanOrEqual(320);
    expect(last.top + last.size).toBeGreaterThanOrEqual(230);
    for (const { url } of tiles) {
      const [level, column, row] = new URL(url).pathname.match(/\d+/g)!.map(Number);
      // At longitude 179.999 the grid reaches column 32768, which has to become 0 in the address.
      expect(Math.max(column!, row!)).toBeLessThan(2 ** level!);
    }
  }
  expect(visibleMapTiles(55.75, 37.62, 15.5, 320, 230)[0]!.size).toBeCloseTo(362.04, 2);
  // Beyond the last row there is nothing to draw.
  expect(Math.min(...visibleMapTiles(85, 0, 2, 320, 900).map(({ row }) => row))).toBe(0);
});
