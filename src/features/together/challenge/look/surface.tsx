import type { Surface } from '../../frame/looks/challenge-dress';
import { ActivityNineSlice } from '../../frame/nine-slice';
import { challengeArt, useChallengeLook } from './challenge-look';

/** How far the ornament of a surface reaches in from its sides, and from above and below: that isn't stretched. */
const ornaments: { readonly [surface in Surface]?: readonly [across: number, down: number] } = {
  notice: [22, 19],
  sheet: [15, 15],
  'photo-edge': [30, 30],
  tape: [28, 13],
  marquee: [26, 16],
};

/** Lies behind all that its container has; the edge of a photo lies above that. `scale` is for one that is smaller than drawn. */
export function ChallengeSurface({ kind, scale }: { kind: Surface; scale?: number }) {
  const { id, surfaces } = useChallengeLook();
  const size = surfaces[kind];
  if (!size) return null;
  const [width, height] = size;
  const [across, down] = ornaments[kind] ?? [14, 12];
  const source = challengeArt(`surfaces/${id}-${kind}`);
  return (
    <ActivityNineSlice
      art={{ source, width, height, left: across, right: across, top: down, bottom: down }}
      scale={scale}
      // In a browser icons and fields would lie below it otherwise.
      style={kind !== 'photo-edge' && { zIndex: -1 }}
    />
  );
}
