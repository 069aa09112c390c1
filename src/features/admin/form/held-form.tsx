import { type ReactNode, useEffect } from 'react';
import { Keyboard, View } from 'react-native';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';

type HeldFormProps = { isHeld: boolean; children?: ReactNode };

/** The fields of a page. While they are held nobody reaches them, nor writes on where the keyboard was open. */
export function HeldForm({ isHeld, children }: HeldFormProps) {
  useEffect(() => {
    if (isHeld) Keyboard.dismiss();
  }, [isHeld]);
  return (
    <View {...(isHeld && covered)} style={[{ gap: uiSize(20) }, isHeld && [coveredStyle, { opacity: 0.5 }]]}>
      {children}
    </View>
  );
}
