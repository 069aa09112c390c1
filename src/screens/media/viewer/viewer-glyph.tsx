/*
 * Draws the signs on the viewer's buttons as stroked outlines, choosing the path by `kind` and
 * scaling it to the size asked for.
 */
import { Path, Svg } from 'react-native-svg';
import { uiSize } from '@/ui/kit/text/ui-scale';

/**
 * Coordinates lie in the 24 by 24 `viewBox` below. The keys are also the allowed values of `kind`.
 */
const PATHS = {
  close: 'M5 5l14 14M19 5L5 19',
  share: 'M12 15V3M7.5 7.5L12 3l4.5 4.5M6 11H4.5v10h15V11H18',
  forward: 'M4 12h15M13 6l6 6-6 6',
  trash: 'M4 6.5h16M9 6.5V4h6v2.5M6 6.5l1 14h10l1-14M10 10.5v6M14 10.5v6',
};

/** Thin and white, as nothing but the picture matters there. */
export function MediaViewerGlyph({ kind, size = 26 }: { kind: keyof typeof PATHS; size?: number }) {
  const side = uiSize(size);
  return (
    <Svg aria-hidden width={side} height={side} viewBox="0 0 24 24">
      <Path
        d={PATHS[kind]}
        fill="none"
        stroke="#ffffff"
        strokeWidth={1.4}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  );
}
