import { Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Arrow } from '../shapes/lines';
import { Document } from '../shapes/paper-shapes';
import { Phone } from '../shapes/phone-frame';
import { Finish, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

const touches = { 1: [138, 129], 2: [225, 112], 3: [137, 127] } as const;

/** A copy leaves the phone, its password is kept apart, and the copy comes back. */
export const backup: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone>
        <Document y={phase === 1 ? 36 : undefined} check={phase === 3} />
        {phase === 1 && <Arrow d="M137 96V150L129 142M137 150L145 142" />}
        {phase === 2 && <Mark kind="lock" x={135} y={116} scale={0.95} accent />}
        {phase === 3 && <Arrow d="M137 155V127L130 134M137 127L144 134" />}
      </Phone>
      {phase === 2 && (
        <>
          <Arrow d="M203 98H214L209 93M214 98L209 103" />
          <Rect
            x={219}
            y={74}
            width={62}
            height={54}
            rx={8}
            fill={colors.surface}
            stroke={colors.ink}
            strokeWidth={1.6}
            strokeDasharray="5 4"
          />
          <Mark kind="key" x={250} y={93} scale={1.5} accent />
        </>
      )}
      {phase === 3 && <Finish />}
    </>
  ),
});
