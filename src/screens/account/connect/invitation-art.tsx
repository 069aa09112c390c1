import type { ReactNode } from 'react';
import { Circle, Ellipse, G, Path, Rect, Svg } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';

type Picture =
  | 'invite'
  | 'code'
  | 'browser'
  | 'menu'
  | 'add'
  | 'launch'
  | 'confirm'
  | 'account'
  | 'accept'
  | 'installation';

type InvitationArtProps = {
  kind?: Picture;
  /** Browser and menu as Android shows them. */
  android?: boolean;
  color?: string;
};

type Pen = { ink: string; paper: string; android: boolean };

const WIDTH = 240;
const HEIGHT = 160;

/** Fills its box, best one of 3 to 2, with a small drawing about inviting people and installing the app. */
export function InvitationArt({
  kind = 'installation',
  android = false,
  color = colors.blue,
}: InvitationArtProps): ReactNode {
  const draw = Object.hasOwn(pictures, kind) ? pictures[kind] : pictures.installation;
  return (
    <Svg width="100%" height="100%" viewBox={`0 0 ${WIDTH} ${HEIGHT}`} aria-hidden>
      <Ellipse cx={120} cy={139} rx={74} ry={9} fill={color} fillOpacity={0.07} />
      <G stroke={color} strokeWidth={3} strokeLinecap="round" strokeLinejoin="round" fill="none">
        {draw({ ink: color, paper: colors.surface, android })}
      </G>
    </Svg>
  );
}

const pictures: { readonly [kind in Picture]: (pen: Pen) => ReactNode } = {
  invite: ({ ink, paper }) => (
    <>
      <Rect x={50} y={55} width={134} height={77} rx={13} fill={paper} />
      <Path d="M54 61L112 99Q117 102 122 99L180 61M55 127L97 92M179 127L137 92" />
      <Circle cx={184} cy={55} r={26} fill={ink} stroke="none" />
      <Path d="M184 44V66M173 55H195" stroke={paper} strokeWidth={4} />
      <Path d="M34 32V44M28 38H40M214 94V104M209 99H219" />
    </>
  ),
  code: ({ ink, paper }) => (
    <>
      <Path d="M72 24H166M156 14L167 24L156 34" />
      <Rect x={40} y={39} width={160} height={86} rx={16} fill={paper} />
      {[52, 87, 122, 157].map(x => (
        <G key={x} stroke="none" fill={ink}>
          <Rect x={x} y={62} width={31} height={40} rx={8} fillOpacity={0.12} />
          <Circle cx={x + 15.5} cy={82} r={4.5} />
        </G>
      ))}
    </>
  ),
  browser: pen => (
    <Phone {...pen}>
      <Rect x={86} y={26} width={68} height={13} rx={6.5} fill={pen.ink} fillOpacity={0.12} stroke="none" />
      <Circle cx={94} cy={32.5} r={2} fill={pen.ink} stroke="none" />
      <Path d="M101 32.5H141" strokeWidth={2} />
      <Circle cx={120} cy={80} r={26} />
      {pen.android ? (
        <>
          <Circle cx={120} cy={80} r={10} />
          <Path d="M120 70H143M111.300 85L99.800 65.100M128.700 85L117.200 104.900" />
        </>
      ) : (
        <Path d="M133 67L125 85L107 93L115 75Z" fill={pen.ink} fillOpacity={0.75} stroke="none" />
      )}
      <Path d="M24 80H62M52 70L62 80L52 90" />
    </Phone>
  ),
  menu: pen => (
    <Phone {...pen}>
      <Path d="M88 30H118M88 40H126M88 50H112" strokeOpacity={0.3} />
      {pen.android ? (
        <>
          <Circle cx={144} cy={38} r={13} strokeWidth={2} strokeDasharray="4 5" />
          {[31, 38, 45].map(y => (
            <Circle key={y} cx={144} cy={y} r={2.3} fill={pen.ink} stroke="none" />
          ))}
          <Path d="M206 122Q198 74 164 50M166 64L164 50L178 51" />
        </>
      ) : (
        <>
          <Circle cx={120} cy={96} r={25} strokeWidth={2} strokeDasharray="4 5" />
          <Path d="M113 93H108V110H132V93H127M120 102V80M113 86L120 79L127 86" />
          <Path d="M214 96H176M186 86L176 96L186 106" />
        </>
      )}
    </Phone>
  ),
  add: pen => (
    <Phone {...pen}>
      <Rect x={84} y={70} width={72} height={56} rx={8} fill={pen.ink} fillOpacity={0.12} stroke="none" />
      <Rect x={92} y={78} width={18} height={18} rx={5} strokeWidth={2} />
      <Path d="M101 83V91M97 87H105M118 83H146M118 91H138" strokeWidth={2} />
      <Path d="M94 112H146" strokeWidth={8} />
      <Tick {...pen} x={186} y={36} radius={16} />
    </Phone>
  ),
  launch: pen => (
    <Phone {...pen}>
      {[29, 49].map(y =>
        [89, 112, 135].map(x => (
          <Rect key={x} x={x} y={y} width={15} height={15} rx={4} fill={pen.ink} fillOpacity={0.2} stroke="none" />
        )),
      )}
      <Rect x={103} y={78} width={34} height={34} rx={9} fill={pen.ink} stroke="none" />
      <Path d="M114 104V86H121A5.500 5.500 0 0 1 121 97H114M120 97L127 104" stroke={pen.paper} />
      <Path d="M143 99L169 108L157 114L151 126Z" fill={pen.ink} />
      <Path d="M150 88L156 82M158 95L166 93" strokeWidth={2} />
    </Phone>
  ),
  confirm: pen => (
    <Phone {...pen}>
      <Rect x={86} y={30} width={68} height={88} rx={9} fill={pen.ink} fillOpacity={0.12} stroke="none" />
      <Rect x={106} y={42} width={28} height={28} rx={7} />
      <Path d="M97 86H143M103 100H137" strokeWidth={5} />
      <Tick {...pen} x={162} y={92} radius={20} />
    </Phone>
  ),
  account: pen => (
    <Phone {...pen}>
      <Circle cx={120} cy={33} r={7} />
      <Path d="M106 54A14 12 0 0 1 134 54" />
      <Rect x={88} y={62} width={64} height={15} rx={5} strokeWidth={2} />
      <Rect x={88} y={83} width={64} height={15} rx={5} strokeWidth={2} />
      {[97, 105, 113, 121].map(x => (
        <Circle key={x} cx={x} cy={90.5} r={2} fill={pen.ink} stroke="none" />
      ))}
      <Path d="M94 114H146" strokeWidth={10} />
    </Phone>
  ),
  accept: pen => (
    <Phone {...pen}>
      <Circle cx={120} cy={45} r={22} fill={pen.ink} fillOpacity={0.12} stroke="none" />
      <Circle cx={120} cy={38} r={7} />
      <Path d="M107 59A13 11 0 0 1 133 59M96 78H144M102 88H138" />
      <Rect x={92} y={100} width={56} height={22} rx={8} fill={pen.ink} stroke="none" />
      <Path d="M113 111L118 116L127 106" stroke={pen.paper} />
      <Path d="M38 74L46 82L60 66M196 28V44M188 36H204" />
    </Phone>
  ),
  installation: ({ ink, paper }) => (
    <>
      <Rect x={84} y={17} width={73} height={123} rx={14} fill={paper} />
      <Rect x={101} y={62} width={39} height={39} rx={9} fill={ink} fillOpacity={0.12} stroke="none" />
      <Path d="M120.500 36V86M110 76L120.500 87L131 76M110 131H131" />
      <Path d="M50 50V64M43 57H57M190 84V98M183 91H197" />
    </>
  ),
};

function Phone({ paper, children }: Pen & { children: ReactNode }) {
  return (
    <>
      <Rect x={78} y={8} width={84} height={132} rx={15} fill={paper} />
      <Path d="M113 17H127M110 132H130" strokeWidth={2} />
      {children}
    </>
  );
}

function Tick({ ink, paper, x, y, radius }: Pen & { x: number; y: number; radius: number }) {
  const reach = radius / 2;
  return (
    <>
      <Circle cx={x} cy={y} r={radius} fill={ink} stroke="none" />
      <Path
        d={`M${x - reach} ${y}L${x - reach / 4} ${y + reach * 0.75}L${x + reach} ${y - reach * 0.75}`}
        stroke={paper}
      />
    </>
  );
}
