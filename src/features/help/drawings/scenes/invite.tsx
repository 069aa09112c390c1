import { Rows } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone, Title } from '../shapes/phone-frame';
import { Action, Finish } from '../shapes/pictograms';
import type { Scene } from './scene';

/** The plus leads to an invitation, its link and code are sent, and there is a new contact. */
export const invite: Scene = phase => ({
  touch: phase === 1 ? [177, 40] : [139, 125],
  drawing: (
    <>
      <Phone>
        <Title />
        <Action x={177} y={40} kind="plus" active={phase === 1} />
        {phase === 1 && <Rows />}
        {phase === 2 && (
          <>
            <Panel x={89} y={61} width={96} height={42} look="chosen" />
            <Stroke
              d="M99 75H107M117 75H125M135 75H143M153 75H161M169 75H175M99 89H107M117 89H125M135 89H143"
              accent
              width={5}
            />
            <Action x={139} y={125} kind="send" active />
          </>
        )}
        {phase === 3 && (
          <>
            <Rows selected={0} />
            <Action x={139} y={125} kind="plus" active />
          </>
        )}
      </Phone>
      {phase === 3 && <Finish />}
    </>
  ),
});
