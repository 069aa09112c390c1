import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';

/** How the halo of a call comes and goes. */
export const breath = { eachWayMs: 1800, opacity: [0.55, 0.95], scale: [1, 1.035] } as const;

export type BreathingProps = { isMoving: boolean; style: StyleProp<ViewStyle>; children: ReactNode };
