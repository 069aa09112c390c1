import { useMemo } from 'react';
import type { TextStyle, ViewStyle } from 'react-native';
import { useEnvelopeAppearance } from '../../look/envelope-styles';
import { usePageWidth } from '../../look/mailbox-sizes';
import { bookFace, supportReference } from '../../look/support/pictures';

export type RowLook = ReturnType<typeof useRowLook>;

/** What the rows of a list share, made once for all of them. */
export function useRowLook() {
  const { id, dark, palette } = useEnvelopeAppearance('support');
  const unit = usePageWidth() / 338;
  return useMemo(() => {
    const isBook = id === 's1' || id === 's2';
    const isCard = id === 's4';
    const line = { fontSize: 14 * unit, lineHeight: 19 * unit, color: palette.muted } satisfies TextStyle;
    return {
      id,
      palette,
      unit,
      pictures: supportReference(id),
      picture: { width: 64 * unit, height: (id === 's3' ? 74 : 62) * unit },
      row: {
        flexDirection: 'row',
        alignItems: 'center',
        paddingVertical: 4 * unit,
        ...(isCard
          ? { marginBottom: 7, paddingLeft: 9 * unit, borderRadius: 11, backgroundColor: '#241b28' }
          : { borderTopWidth: 1, borderColor: palette.line }),
      } satisfies ViewStyle,
      last: isCard ? undefined : { borderBottomWidth: 1 },
      title: {
        color: palette.ink,
        fontSize: (id === 's1' ? 19 : 18) * unit,
        lineHeight: 22 * unit,
        fontWeight: '600',
        ...(isBook && { fontFamily: bookFace }),
      } satisfies TextStyle,
      person: line,
      status: { ...line, fontSize: 13 * unit, lineHeight: 16 * unit } satisfies TextStyle,
      seen: { color: dark ? '#82d69d' : '#26713d' },
    };
  }, [id, dark, palette, unit]);
}
