import { sharedStyle } from '@/ui/theme/shared-style';
import { PlainView } from './plain-view';
import type { WrappingRowProps } from './wrapping-row';

/** Browsers make such a row as wide as what stands in it. */
export function WrappingRow({ gap, style, children }: WrappingRowProps) {
  const row = sharedStyle({ flexDirection: 'row', flexWrap: 'wrap', columnGap: gap, marginBottom: -gap } as const);
  return <PlainView style={[row, style]}>{children}</PlainView>;
}
