import { Path, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';

const paths = {
  layers: 'M12 3l9 5-9 5-9-5zM3 12.5l9 5 9-5M3 17l9 5 9-5',
  pin: 'M12 21.5s7-6.4 7-11.5a7 7 0 1 0-14 0c0 5.1 7 11.5 7 11.5zM14.5 10a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0z',
  arrow: 'M7 17L17 7M9 7h8v8',
  person: 'M16 8a4 4 0 1 1-8 0 4 4 0 0 1 8 0zM4.5 20.5a7.5 7.5 0 0 1 15 0',
  people:
    'M12 8.5a3.5 3.5 0 1 1-7 0 3.5 3.5 0 0 1 7 0zM2 20a6.5 6.5 0 0 1 13 0M15 5.3a3.5 3.5 0 0 1 0 6.4M17.5 14.5A6.5 6.5 0 0 1 22 20',
  send: 'M21 3.5L3 10.5l7 3.5 3.5 7zM10 14l5-5',
  target:
    'M4 8.5V6a2 2 0 0 1 2-2h2.5M15.5 4H18a2 2 0 0 1 2 2v2.5M20 15.5V18a2 2 0 0 1-2 2h-2.5M8.5 20H6a2 2 0 0 1-2-2v-2.5M14.5 12a2.5 2.5 0 1 1-5 0 2.5 2.5 0 0 1 5 0z',
  dot: 'M21 12a9 9 0 1 1-18 0 9 9 0 0 1 18 0z',
};

export type PhotoPointIconName = keyof typeof paths;

type PhotoPointIconProps = { name: PhotoPointIconName; size?: number; color?: string };

/** Drawn with the line of the photo questions, for the eye alone. */
export function PhotoPointIcon({ name, size = 24, color = '#0065ff' }: PhotoPointIconProps) {
  const isDot = name === 'dot';
  const side = uiSize(size);
  return (
    <Svg width={side} height={side} viewBox="0 0 24 24" style={{ flexShrink: 0 }} aria-hidden>
      <Path
        d={paths[name]}
        fill={isDot ? color : 'none'}
        stroke={isDot ? '#ffffff' : color}
        strokeWidth={isDot ? 1.2 : 1.8}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  );
}
