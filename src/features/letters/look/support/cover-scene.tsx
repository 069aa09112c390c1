import type { ReactNode } from 'react';
import { View } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';
import { coverSize, titleScale } from '../title-size';
import { bookFace, coverInWindow, type SupportStyle, supportReference, supportStyle } from './pictures';

/** A picture of `w` × `h` units, with room for the title at `x`, `y`. */
type Scene = {
  w: number;
  h: number;
  x: number;
  y: number;
  tw: number;
  th: number;
  /** Of the largest title. */
  size: number;
  ink: string;
};

const scenes: Readonly<Record<SupportStyle | 'shelf', Scene>> = {
  s1: { w: 337, h: 453, x: 53, y: 88, tw: 197, th: 126, size: 37, ink: '#172750' },
  s2: { w: 337, h: 488, x: 98, y: 123, tw: 152, th: 104, size: 28, ink: '#493219' },
  s3: { w: 336, h: 461, x: 65, y: 93, tw: 198, th: 137, size: 36, ink: '#471b2a' },
  s4: { w: 333, h: 449, x: 26, y: 9, tw: 281, th: 116, size: 35, ink: '#f7e7c9' },
  shelf: { w: 336, h: 416, x: 63, y: 108, tw: 211, th: 132, size: 35, ink: '#471b2a' },
};

const faces = {
  s1: { fontWeight: '700' },
  s2: { fontStyle: 'italic', textAlign: 'center' },
  s3: { fontWeight: '700' },
  s4: { textAlign: 'center' },
} as const;

type SupportCoverSceneProps = {
  id: string;
  title: string;
  /** Drawn above the scene. */
  children?: ReactNode;
  /** On a shelf the title stands a line higher, and the envelope of `s3` in a window. */
  variant?: 'sealed' | 'shelf';
};

/** A closed envelope with its title on it. */
export function SupportCoverScene({ id, title, children, variant = 'sealed' }: SupportCoverSceneProps) {
  const style = supportStyle(id);
  const isWindow = style === 's3' && variant === 'shelf';
  const { w, h, x, y, tw, th, size, ink } = scenes[isWindow ? 'shelf' : style];
  const scale = usePageWidth() / w;
  const fontSize = coverSize(title, tw * scale, (size * titleScale(title) - 1) * scale);
  const lineHeight = Math.ceil(fontSize * 1.12);
  const lift = variant === 'shelf' ? 0 : lineHeight;
  return (
    <View
      testID={`support-art-${id}`}
      style={{ paddingTop: y * scale + lift, paddingBottom: (h - y - th) * scale - lift, paddingLeft: x * scale }}
    >
      <Plate source={isWindow ? coverInWindow : supportReference(style).cover} />
      <View style={{ width: tw * scale, minHeight: th * scale, justifyContent: 'center' }}>
        <SectionText
          matchIos
          accessibilityRole="header"
          style={[{ fontFamily: bookFace, fontSize, lineHeight, color: ink }, faces[style]]}
        >
          {title}
        </SectionText>
      </View>
      {children}
    </View>
  );
}
