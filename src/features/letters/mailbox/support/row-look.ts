/*
 * Turns the current look and the page width into one object of sizes, styles and colours for list
 * rows. Lengths multiplied by unit have their written value on a page 338 wide and grow or shrink
 * in proportion to it.
 */
import { useMemo } from 'react';
import type { TextStyle, ViewStyle } from 'react-native';
import { useEnvelopeAppearance } from '../../look/appearance';
import { usePageWidth } from '../../look/mailbox-sizes';

/**
 * Inferred from the hook, so a field added to its result reaches the users of this type without a
 * second declaration.
 */
export type RowLook = ReturnType<typeof useRowLook>;

/** What the rows of a list share, made once for all of them. */
export function useRowLook() {
  const { id, dark, palette, row } = useEnvelopeAppearance('support');
  // On a page 507 wide the unit is 1.5, which makes a picture 96 wide and the title's line height
  // 33.
  const unit = usePageWidth() / 338;
  // The object keeps its identity until a dependency changes. That works only as long as palette
  // and row are themselves the same objects from one render to the next.
  return useMemo(() => {
    const line = { fontSize: 14 * unit, lineHeight: 19 * unit, color: palette.muted } satisfies TextStyle;
    // A look with row.card gets separate cards with a gap below them. Without one, rows are
    // divided by a top border, and last adds the bottom border that closes the list; cards need
    // none, so it is undefined.
    return {
      id,
      palette,
      unit,
      pictures: row,
      picture: { width: 64 * unit, height: row.height * unit },
      row: {
        flexDirection: 'row',
        alignItems: 'center',
        paddingVertical: 4 * unit,
        ...(row.card
          ? { marginBottom: 7, paddingLeft: 9 * unit, borderRadius: 11, backgroundColor: row.card }
          : { borderTopWidth: 1, borderColor: palette.line }),
      } satisfies ViewStyle,
      last: row.card ? undefined : { borderBottomWidth: 1 },
      title: {
        color: palette.ink,
        fontSize: row.size * unit,
        lineHeight: 22 * unit,
        fontWeight: '600',
        ...(row.font && { fontFamily: row.font }),
      } satisfies TextStyle,
      person: line,
      status: { ...line, fontSize: 13 * unit, lineHeight: 16 * unit } satisfies TextStyle,
      seen: { color: dark ? '#82d69d' : '#26713d' },
    };
  }, [id, dark, palette, unit, row]);
}
