/*
 * Draws small signs centred on a given point, alone or in a circle. A sign's path comes from one
 * of two tables, one drawn around 0 0 and one taken from the app's icons, and `Mark` makes both
 * land alike. The button and the finished sign are built on `Mark`.
 */
import { Circle, G } from 'react-native-svg';
import { iconPaths } from '@/ui/kit/icons/icon-paths';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from './lines';

/** Around 0 0. Where the app has an icon for the same, people find that one again. */
const own = {
  plus: 'M-8 0H8M0 -8V8',
  send: 'M-10.5 -9L11 0L-10.5 9L-7 0ZM-7 0H2',
  photo:
    'M-11 -7A2.5 2.5 0 0 1 -8.5 -9.500H8.500A2.5 2.5 0 0 1 11 -7V7A2.5 2.5 0 0 1 8.5 9.500H-8.500A2.5 2.5 0 0 1 -11 7ZM-10.5 7L-3.5 0.500L1 5L5 1.500L10.5 6.500M-3.5 -4.500A2 2 0 1 1 -7.5 -4.500A2 2 0 1 1 -3.5 -4.5',
  key: 'M-2 0A5.5 5.5 0 1 1 -13 0A5.5 5.5 0 1 1 -2 0ZM-2 0H13V6M7.5 0V4.5',
  diamond: 'M0 -14L12 0L0 14L-12 0Z',
  pencil:
    'M-10 10L-8.5 3.500L4.5 -9.500A2.8 2.8 0 0 1 8.5 -9.500L9.5 -8.500A2.8 2.8 0 0 1 9.5 -4.500L-3.5 8.500ZM1.5 -6.500L6.5 -1.5',
};

/**
 * The keys are this folder's own names and may differ from those of the kit: `pin` takes `place`.
 */
const fromKit = {
  check: iconPaths.check,
  mic: iconPaths.mic,
  video: iconPaths.video,
  phone: iconPaths.phone,
  lock: iconPaths.lock,
  file: iconPaths.file,
  pin: iconPaths.place,
  speaker: iconPaths.speaker,
  pause: iconPaths.pause,
  play: iconPaths.play,
  heart: iconPaths.heart,
  people: iconPaths.people,
  chat: iconPaths.chat,
};

/**
 * Moving by -12 brings the point 12 12 of a kit icon to 0 0, where the own signs have their
 * middle.
 */
const KIT_CENTRE = 12;

export type MarkKind = keyof typeof own | keyof typeof fromKit;

type MarkProps = { kind: MarkKind; x: number; y: number; scale?: number; accent?: boolean };

export function Mark({ kind, x, y, scale = 1, accent }: MarkProps) {
  // The shift of a kit icon stands inside the scaled group, so it shrinks along with the icon and
  // the sign stays centred on `x` `y` at any scale. The line is scaled too: at 0.65 its width of 2
  // becomes 1.3. A name in both tables would take its path from `own`.
  return (
    <G transform={`translate(${x} ${y}) scale(${scale})`}>
      {kind in own ? (
        <Stroke d={own[kind as keyof typeof own]} accent={accent} />
      ) : (
        <G transform={`translate(${-KIT_CENTRE} ${-KIT_CENTRE})`}>
          <Stroke d={fromKit[kind as keyof typeof fromKit]} accent={accent} />
        </G>
      )}
    </G>
  );
}

type ActionProps = { x: number; y: number; kind: MarkKind; active?: boolean };

/** A round button; the active one is that to press. */
export function Action({ x, y, kind, active = false }: ActionProps) {
  // The size is fixed: the plus reaches 8 * 0.65 = 5.2 from the middle of a circle of radius 13.
  return (
    <>
      <Circle
        cx={x}
        cy={y}
        r={13}
        fill={active ? colors.blueLight : colors.surface}
        stroke={active ? colors.blue : colors.ink}
        strokeWidth={active ? 2 : 1.5}
      />
      <Mark kind={kind} x={x} y={y} scale={0.65} accent={active} />
    </>
  );
}

/** Beside the phone: now it is done. */
export function Finish({ x = 214, y = 58 }: { x?: number; y?: number }) {
  // By default the circle begins at x 214 - 19 = 195 and overlaps the phone's edge at 199, so it
  // has to come after `Phone` to lie on top.
  return (
    <>
      <Circle cx={x} cy={y} r={19} fill={colors.blueLight} stroke={colors.blue} strokeWidth={1.8} />
      <Mark kind="check" x={x} y={y} scale={0.85} accent />
    </>
  );
}
