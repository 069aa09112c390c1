import { LegendList, type LegendListProps, type LegendListRef } from '@legendapp/list/react-native';
import { type ReactNode, type Ref, useCallback } from 'react';
import { useLook } from '../../theme/look';

type DrawnRow<Row> = { item: Row; index: number };

type RowListProps<Row> = Omit<
  LegendListProps<Row>,
  'children' | 'data' | 'renderItem' | 'extraData' | 'recycleItems'
> & {
  ref?: Ref<LegendListRef>;
  data: readonly Row[];
  /** Another function draws all rows again. */
  renderItem: (row: DrawnRow<Row>) => ReactNode;
};

/** A list of any length: only what is near is drawn. */
export function RowList<Row>({ renderItem, ...list }: RowListProps<Row>) {
  const look = useLook();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the package keeps each row as it was drawn
  const draw = useCallback((row: DrawnRow<Row>) => renderItem(row), [renderItem, look]);
  return <LegendList {...list} renderItem={draw} extraData={draw} recycleItems={false} />;
}
