import type { ViewStyle } from 'react-native';

/** Goes out from a point, again and again. */
export const ring = { size: 28, periodMs: 1150, opacity: [0.72, 0], scale: [0.85, 1.45] } as const;

export const ringStyle = (color: string): ViewStyle => ({
  width: ring.size,
  height: ring.size,
  borderWidth: 2,
  borderColor: color,
  borderRadius: ring.size / 2,
});

export type PointRingProps = { color: string; isMoving: boolean };
