import { uiSize } from '@/ui/kit/text/ui-scale';

/** How far the grid reaches beyond the list's content on either side. */
export const GRID_REACH = uiSize(8);

const NARROWEST_CELL = uiSize(104);
/** The call button of a narrower card has no room for a word. */
const NARROWEST_WORD = uiSize(124);

export type GridSizes = {
  readonly gap: number;
  /** Undefined while the width of the list is unknown: then a card takes all of it. */
  readonly cardWidth: number | undefined;
  readonly cardInset: number;
  readonly cardHeight: number;
  readonly avatar: number;
  /** Whether the call button says what it does. */
  readonly hasCallText: boolean;
};

/** The sizes of `count` favourites in a list whose content is `availableWidth` wide. The fewer they are, the larger. */
export function gridSizes(count: number, availableWidth: number): GridSizes {
  const isSingle = count <= 1;
  const isMany = count > 2;
  const gap = uiSize(isMany ? 8 : 10);
  const width = availableWidth > 0 ? availableWidth + 2 * GRID_REACH : 0;
  const fitting = Math.max(1, Math.floor((width + gap) / (NARROWEST_CELL + gap)));
  const columns = Math.min(3, Math.max(2, Math.ceil(Math.sqrt(count))), fitting);
  const column = Math.floor((width - gap * (columns - 1)) / columns);
  const cell = width > 0 ? (isSingle ? Math.floor(0.56 * width) : column) : undefined;

  const cardInset = uiSize(isMany ? 6 : 8);
  const inside = (length: number) => length - 2 * cardInset - uiSize(2);
  const picture = Math.min(
    cell === undefined ? uiSize(108) : inside(cell),
    Math.round(Math.max(uiSize(60), uiSize(108) / Math.max(1, count) ** 0.38)),
  );
  const cardHeight = Math.max(uiSize(176), Math.round(0.85 * (picture + uiSize(127) + 2 * cardInset))) + uiSize(14);
  const cardWidth = isSingle && width > 0 ? Math.floor(0.82 * width) : cell;
  const across = Math.max(0, inside(cell ?? NARROWEST_CELL));
  const upright = cardHeight - uiSize(86) - 2 * cardInset;
  return {
    gap,
    cardWidth,
    cardInset,
    cardHeight,
    avatar: Math.round(Math.min(across, upright, Math.max(uiSize(70), 0.69 * across))),
    hasCallText: cardWidth === undefined || cardWidth >= NARROWEST_WORD,
  };
}
