import type { ComponentProps, ReactNode } from 'react';
import type { TextStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { useChallengeLook, useUnits } from './challenge-look';

type WordsProps = Omit<ComponentProps<typeof SectionText>, 'style'> & {
  /** In units of the page. */
  size?: number;
  bold?: boolean;
  centred?: boolean;
  colour?: string;
  style?: TextStyle;
  children?: ReactNode;
};

/** A text on the pages of a challenge. */
export function Words({ size = 8.4, bold = false, centred = false, colour, style, ...rest }: WordsProps) {
  const { ink } = useChallengeLook();
  const unit = useUnits();
  return (
    <SectionText
      matchIos
      {...rest}
      style={{
        fontSize: unit(size),
        lineHeight: unit(size * 1.3),
        fontWeight: bold ? '700' : '400',
        // A browser doesn't know “auto”, and would keep what was there before.
        textAlign: centred ? 'center' : 'left',
        color: colour ?? ink,
        ...style,
      }}
    />
  );
}
