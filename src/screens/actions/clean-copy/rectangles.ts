import { within } from '@/basics/within';
import type { PictureArea } from '@/native/clean-copy';

/** In fractions of the photo's sides, inside of it and never empty. */
export type CleanCopyRect = PictureArea;

/** A rectangle may be given from any of its corners; what reaches out of the photo is cut off. */
export function normalizeCleanCopyRect(rect: Partial<PictureArea> | undefined): CleanCopyRect | undefined {
  const { x, y, width, height } = rect ?? {};
  const across = edges(x, width);
  const along = edges(y, height);
  if (!across || !along) return undefined;
  return { x: across[0], y: along[0], width: across[1] - across[0], height: along[1] - along[0] };
}

function edges(start: unknown, length: unknown): [number, number] | undefined {
  if (!Number.isFinite(start) || !Number.isFinite(length)) return undefined;
  const end = (start as number) + (length as number);
  const [from, to] = [start as number, end].sort((one, other) => one - other).map(edge => within(edge, 0, 1));
  return to! > from! ? [from!, to!] : undefined;
}
