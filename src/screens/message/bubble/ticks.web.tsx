import type { ViewStyle } from 'react-native';
import { elementStyle } from '@/ui/kit/light/element-style.web';
import { sharedStyle } from '@/ui/theme/shared-style';
import type { TicksProps } from './ticks';

/** Half of all rows have them: a picture behind one element is made and moved much more quickly than a drawing. */
export function Ticks({ label, color, paths, width, height, before }: TicksProps) {
  const look = sharedStyle({
    width,
    height,
    flexShrink: 0,
    marginLeft: before,
    backgroundImage: `url("data:image/svg+xml,${encodeURIComponent(drawing(color, paths, width, height))}")`,
  } as ViewStyle);
  return <div role="img" aria-label={label} {...elementStyle(look)} />;
}

function drawing(color: string, paths: readonly string[], width: number, height: number): string {
  const size = `width="${width}" height="${height}" viewBox="0 0 ${paths.length > 1 ? 24 : 20} 20"`;
  const line = `fill="none" stroke="${color}" stroke-width="2.2" stroke-linecap="round" stroke-linejoin="round"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}><path d="${paths.join('')}" ${line}/></svg>`;
}
