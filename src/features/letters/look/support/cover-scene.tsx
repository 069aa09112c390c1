/*
 * Draws a sealed envelope as a picture with its title set into the box the look reserves for it.
 * The look is read by `id`, and its measures, given in units of the picture, are scaled to the
 * page width. The title box and the paddings around it then give the scene its height, with the
 * picture placed through `Plate`.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { envelopeLooks, type SupportStyle } from '../../looks/look-list';
import { bookFace } from '../../looks/support-look';
import { usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';
import { coverSize, titleScale } from '../title-size';

type SupportCoverSceneProps = {
  id: SupportStyle;
  title: string;
  /** Drawn above the scene. */
  children?: ReactNode;
  /** On a shelf the title stands a line higher. */
  variant?: 'sealed' | 'shelf';
};

/** A closed envelope with its title on it. */
export function SupportCoverScene({ id, title, children, variant = 'sealed' }: SupportCoverSceneProps) {
  const { cover, shelf } = envelopeLooks[id];
  // A look without `shelf` shows its ordinary cover there too.
  const { art, w, h, x, y, tw, th, size, title: face } = (variant === 'shelf' && shelf) || cover;
  const scale = usePageWidth() / w;
  const fontSize = coverSize(title, tw * scale, (size * titleScale(title) - 1) * scale);
  const lineHeight = Math.ceil(fontSize * 1.12);
  // Added above and taken away below, so the scene keeps its height: for a cover of 488 with y 123
  // and th 104, 123 + 104 + 261 at scale 1.
  const lift = variant === 'shelf' ? 0 : lineHeight;
  return (
    <View
      testID={`support-art-${id}`}
      style={{ paddingTop: y * scale + lift, paddingBottom: (h - y - th) * scale - lift, paddingLeft: x * scale }}
    >
      <Plate source={art} />
      <View style={{ width: tw * scale, minHeight: th * scale, justifyContent: 'center' }}>
        <SectionText matchIos accessibilityRole="header" style={[{ fontFamily: bookFace, fontSize, lineHeight }, face]}>
          {title}
        </SectionText>
      </View>
      {children}
    </View>
  );
}
