import { Children, type ReactNode } from 'react';
import { View } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';

/** Buttons side by side, as many as there is room for. Together they fill each line. */
export function ActionRow({ children }: { children: ReactNode }) {
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(8) }}>
      {Children.map(children, button => (
        <View style={{ flexGrow: 1 }}>{button}</View>
      ))}
    </View>
  );
}
