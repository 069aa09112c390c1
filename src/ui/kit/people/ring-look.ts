import type { ViewStyle } from 'react-native';
import { uiSize } from '../text/ui-scale';

export type RingProps = {
  unseen: boolean;
  /** The picture's, in units of the screen. */
  size: number;
};

/** The colour of statuses. */
export const STORY_GREEN = '#21aa88';

/** How a ring draws the eye now and then. */
export const ringPulse = { restMs: 2500, fadeMs: 650, faint: 0.3 };

export function ringStyle(unseen: boolean, size: number): ViewStyle {
  const reach = uiSize(2);
  return {
    position: 'absolute',
    inset: -reach,
    borderWidth: uiSize(unseen ? 3 : 1),
    borderColor: STORY_GREEN,
    borderRadius: size / 2 + reach,
    pointerEvents: 'none',
  };
}
