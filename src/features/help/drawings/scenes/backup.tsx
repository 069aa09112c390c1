/*
 * Draws a backup in three phases around one document on a phone. An arrow points down out of it in
 * the first and up into it in the last, which also has a check. In between a lock lies on the
 * phone and a key in a dashed box beside it.
 */
import { Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow } from '../shapes/lines';
import { Document } from '../shapes/paper-shapes';
import { Phone } from '../shapes/phone-frame';
import { Finish, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/**
 * The second point is off the phone, in the dashed box, which spans 219 to 281 across and 70 to
 * 128 down.
 */
const touches = { 1: [138, 129], 2: [225, 112], 3: [137, 127] } as const;

/** A copy leaves the phone, its password is kept apart, and the copy comes back. */
export const backup: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone>
        <Document y={phase === 1 ? 36 : undefined} check={phase === 3} />
        {phase === 1 && <Arrow d="M116 100V152L109 145M116 152L123 145" />}
        {phase === 2 && <Mark kind="lock" x={135} y={116} scale={0.95} accent />}
        {phase === 3 && <Arrow d="M114 155V121L107 128M114 121L121 128" />}
      </Phone>
      {phase === 2 && (
        <>
          <Arrow d="M203 82H214L209 77M214 82L209 87" />
          <Rect
            x={219}
            y={70}
            width={62}
            height={58}
            rx={8}
            fill={colors.surface}
            stroke={colors.ink}
            strokeWidth={1.6}
            strokeDasharray="5 4"
          />
          <Mark kind="key" x={251} y={89} scale={1.5} accent />
        </>
      )}
      {phase === 3 && <Finish />}
    </>
  ),
});
