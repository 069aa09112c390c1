import { Bubble } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Photo } from '../shapes/paper-shapes';
import { Phone } from '../shapes/phone-frame';
import { Action, Mark } from '../shapes/pictograms';
import type { Scene } from './scene';

/** A message is written, and has been sent with a photo. */
export const compose: Scene = phase => ({
  touch: phase === 1 ? [139, 143] : [179, 143],
  drawing: (
    <Phone header>
      <Bubble x={85} y={61} height={27} />
      {phase === 1 ? (
        <Bubble x={113} y={94} width={74} height={31} outgoing />
      ) : (
        <Bubble x={113} y={94} width={74} height={33} outgoing>
          <Photo x={5} y={5} width={32} height={23} />
          <Stroke d="M44 10H66M44 17H60" width={1.5} />
          <Mark kind="check" x={63} y={27} scale={0.42} accent />
        </Bubble>
      )}
      <Action x={98} y={143} kind="plus" />
      <Panel x={115} y={132} width={46} height={22} radius={11} look={phase === 1 ? 'chosen' : 'field'} />
      <Stroke d={phase === 1 ? 'M123 138V148' : 'M123 143H148'} accent={phase === 1} width={1.7} />
      <Action x={178} y={143} kind="send" active={phase === 3} />
    </Phone>
  ),
});
