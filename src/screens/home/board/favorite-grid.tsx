import { createContext, type ReactNode, useCallback, useContext, useEffect, useId, useMemo, useState } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { GRID_REACH } from './grid-sizes';

export type FavoriteHeight = {
  /** Of the tallest content among the cards. */
  readonly height: number;
  /** Takes note of how tall the content of a card is, or forgets the card. */
  readonly measure: (id: string, height: number | undefined) => void;
};

/** What makes all cards of a grid as tall as the tallest. */
export const FavoriteHeightContext = createContext<FavoriteHeight | undefined>(undefined);

type FavoriteGridProps = { children: ReactNode; gap: number; centerSingle?: boolean };

export function FavoriteGrid({ children, gap, centerSingle = false }: FavoriteGridProps) {
  const [heights, setHeights] = useState<ReadonlyMap<string, number>>(new Map());
  const measure = useCallback<FavoriteHeight['measure']>((id, height) => {
    setHeights(known => {
      if (known.get(id) === height) return known;
      const next = new Map(known);
      if (height === undefined) next.delete(id);
      else next.set(id, height);
      return next;
    });
  }, []);
  const shared = useMemo(() => ({ height: Math.max(0, ...heights.values()), measure }), [heights, measure]);
  return (
    <FavoriteHeightContext.Provider value={shared}>
      <View style={[styles.grid, { gap }, centerSingle && styles.centred]}>{children}</View>
    </FavoriteHeightContext.Provider>
  );
}

type FavoriteCardProps = {
  content: ReactNode;
  /** Stands at the lower edge. */
  footer: ReactNode;
  /** What lies over the content. */
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
};

/** A card of the grid. What counts is the height of its content, not its own: else the grid could never shrink. */
export function FavoriteCard({ content, footer, children, style }: FavoriteCardProps) {
  const id = useId();
  const grid = useContext(FavoriteHeightContext);
  const measure = grid?.measure;
  useEffect(() => () => measure?.(id, undefined), [measure, id]);
  return (
    <View style={style}>
      <View style={[styles.content, { minHeight: grid?.height }]}>
        <View onLayout={event => measure?.(id, event.nativeEvent.layout.height)}>{content}</View>
      </View>
      {footer}
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  grid: { marginHorizontal: -GRID_REACH, flexDirection: 'row', flexWrap: 'wrap', alignItems: 'flex-start' },
  centred: { justifyContent: 'center' },
  content: { flexGrow: 1 },
});
