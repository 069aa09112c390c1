import type { TicksProps } from './ticks';

/** Half of all rows have them: the browser's own elements are made much more quickly. */
export function Ticks({ label, color, paths, width, height, before }: TicksProps) {
  return (
    <svg
      role="img"
      aria-label={label}
      width={width}
      height={height}
      viewBox={`0 0 ${paths.length > 1 ? 24 : 20} 20`}
      fill="none"
      stroke={color}
      strokeWidth={2.2}
      strokeLinecap="round"
      strokeLinejoin="round"
      style={{ marginLeft: before }}
    >
      <path d={paths.join('')} />
    </svg>
  );
}
