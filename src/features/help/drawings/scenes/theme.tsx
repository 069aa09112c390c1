/*
 * Draws a grid of tiles in phase 1 and a small chat in the other two, where phase 3 adds a
 * wallpaper and the finished sign. The paint order matters: the wallpaper comes before the bubbles
 * to lie behind them, and the translucent waves come after the outgoing bubble to lie on it.
 */
import { Circle, G, Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Bubble } from '../shapes/chat-shapes';
import { Stroke } from '../shapes/lines';
import { Panel } from '../shapes/panel';
import { Phone, Title } from '../shapes/phone-frame';
import { Finish } from '../shapes/pictograms';
import type { Scene } from './scene';

const touches = { 1: [137, 77], 2: [167, 104], 3: [138, 145] } as const;

/** One of the themes, the aura of the messages, and what lies behind them. */
export const theme: Scene = phase => ({
  touch: touches[phase],
  drawing: (
    <>
      <Phone>
        <Title />
        {phase === 1 && [58, 104].flatMap(y => [88, 122, 156].map(x => <Tile key={`${x} ${y}`} x={x} y={y} />))}
        {phase === 3 && <Wallpaper />}
        {phase !== 1 && (
          <>
            <Bubble x={85} y={54} width={74} height={30} />
            <Bubble x={108} y={91} width={78} height={32} outgoing />
            <Path
              d="M109 105Q134 94 150 106T185 103M109 116Q132 105 152 116T185 112"
              stroke={colors.blue}
              strokeOpacity={0.4}
              strokeWidth={2}
            />
          </>
        )}
      </Phone>
      {phase === 3 && <Finish />}
    </>
  ),
});

function Tile({ x, y }: { x: number; y: number }) {
  // Known by its place alone: the tile measures 30 by 39, so its middle is 137 77.5, where phase 1
  // touches. If the grid's numbers change and these do not, no tile is chosen.
  const isChosen = x === 122 && y === 58;
  return (
    <G>
      <Panel x={x} y={y} width={30} height={39} look={isChosen ? 'chosen' : 'field'} />
      <Stroke d={`M${x + 9} ${y + 12}h12`} accent={isChosen} width={6} />
    </G>
  );
}

/**
 * The pieces keep to the room that the bubbles leave. The left angles begin at y 92, below the
 * first bubble that ends at 84, and end at x 92, before the second that begins at 108; the long
 * zigzag runs below both.
 */
function Wallpaper() {
  return (
    <G stroke={colors.line} strokeWidth={2.5} strokeLinecap="round" strokeLinejoin="round">
      <Path d="M84 92L92 99L84 106M84 108L92 115L84 122M190 58L182 65L190 72M190 74L182 81L190 88" />
      <Path d="M86 150L96 134L106 150L116 134L126 150L136 134L146 150L156 134L166 150L176 134L186 150" />
      <Circle cx={174} cy={38} r={8} />
    </G>
  );
}
