import { useReducedMotion } from '../../theme/reduced-motion';
import { useAppVisible } from '../windows/chat-cover';

/** Whether the colours of the app's name move: for people who like that, while they can see it. */
export function useFlow(): boolean {
  const isStill = useReducedMotion();
  const isInFront = useAppVisible();
  return isInFront && !isStill;
}
