/*
 * Draws a person's picture over a round glow whose measures all follow from `size` and `halo`. The
 * glow is an SVG circle with a radial gradient, wrapped in `Breathing`, which moves it only while
 * the app is visible and motion is not reduced. The layout reserves room for `halo` alone; the
 * glow reaches beyond that.
 */
import { useId } from 'react';
import { StyleSheet, View } from 'react-native';
import { Circle, Defs, RadialGradient, Stop, Svg } from 'react-native-svg';
import { memo } from '../../theme/look';
import { useReducedMotion } from '../../theme/reduced-motion';
import { uiSize } from '../text/ui-scale';
import { useAppVisible } from '../windows/chat-cover';
import { AvatarPicture } from './avatar-picture';
import { Breathing } from './breathing';

type CallAvatarProps = {
  name: string;
  photo?: string;
  /** Of the picture and of its halo, in design units. */
  size?: number;
  halo?: number;
};

/** The person one talks to, in a halo that breathes. */
export const CallAvatar = memo(function CallAvatar({ name, photo, size = 220, halo = 260 }: CallAvatarProps) {
  const isStill = useReducedMotion();
  const isInFront = useAppVisible();
  // A reference inside a drawing may hold no colon.
  const id = `halo-${useId().replace(/\W/g, '')}`;
  // The glow extends three times as far past the picture as the halo does: with 220 and 260 it is
  // 220 + 3 × 40 = 340 wide.
  const disc = size + 3 * (halo - size);
  // The gradient stays even up to the picture's edge, here 220 / 340 ≈ 0.65 of the radius, and
  // fades only outside it.
  const rim = size / disc;
  const side = uiSize(disc);
  // Negative while `halo` exceeds `size`: (260 - 340) / 2 = -40, which keeps the larger glow
  // centred on the box.
  const shift = uiSize((halo - disc) / 2);
  return (
    <View style={[styles.box, { width: uiSize(halo), height: uiSize(halo) }]}>
      <Breathing
        isMoving={isInFront && !isStill}
        style={[styles.glow, { top: shift, left: shift, width: side, height: side }]}
      >
        <Svg width={side} height={side} viewBox="0 0 100 100" aria-hidden>
          <Defs>
            <RadialGradient id={id} cx="50%" cy="50%" r="50%">
              <Stop offset={0} stopColor="#adc2f1" stopOpacity={0.85} />
              <Stop offset={rim} stopColor="#adc2f1" stopOpacity={0.85} />
              <Stop offset={(1 + rim) / 2} stopColor="#c29adb" stopOpacity={0.35} />
              <Stop offset={1} stopColor="#c29adb" stopOpacity={0} />
            </RadialGradient>
          </Defs>
          <Circle cx={50} cy={50} r={50} fill={`url(#${id})`} />
        </Svg>
      </Breathing>
      <AvatarPicture name={name} photo={photo} large size={uiSize(size)} outlineColor="#a9b6dc" />
    </View>
  );
});

const styles = StyleSheet.create({
  box: { marginVertical: uiSize(10), alignItems: 'center', justifyContent: 'center' },
  glow: { position: 'absolute', pointerEvents: 'none' },
});
