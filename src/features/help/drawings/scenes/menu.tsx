import { Bubble } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone } from '../shapes/phone-frame';
import type { Scene } from './scene';

/** A message held down has opened its menu, which begins with the answer. */
export const menu: Scene = () => ({
  touch: [151, 84],
  drawing: (
    <Phone header>
      <Bubble x={108} y={63} width={78} height={32} outgoing />
      <Panel x={88} y={104} width={74} height={46} look="card" />
      <Stroke d="M101 111L96 116L101 121M96 116H104" accent />
      <Stroke d="M111 116H138M96 139H132" width={1.8} />
      <Stroke d="M88 127.5H162" width={1} />
    </Phone>
  ),
});
