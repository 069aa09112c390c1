import { Circle } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble, Wave } from '../shapes/chat-shapes';
import { Phone } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/** Held, the microphone records; left to the side, it goes on alone; the arrow sends. */
export const voice: Scene = phase => ({
  touch: phase === 2 ? [138, 140] : [177, 140],
  drawing: (
    <Phone header>
      <Bubble x={85} y={61} height={26} />
      {phase === 1 && (
        <>
          <Wave x={92} y={108} width={62} />
          {/* Its dashes lie along those of the finger's ring. */}
          <Circle cx={177} cy={140} r={23} stroke={colors.blue} strokeWidth={2.4} strokeDasharray="3.29 4.38" />
          <Action x={177} y={140} kind="mic" active />
        </>
      )}
      {phase === 2 && (
        <>
          <Wave x={119} y={107} width={64} />
          <Action x={138} y={140} kind="mic" active />
          <Action x={177} y={140} kind="send" />
        </>
      )}
      {phase === 3 && (
        <>
          <Bubble x={96} y={92} width={91} height={36} outgoing>
            <Mark kind="play" x={15} y={18} scale={0.75} accent />
            <Wave x={30} y={18} width={52} />
          </Bubble>
          <Action x={177} y={145} kind="send" active />
        </>
      )}
    </Phone>
  ),
});
