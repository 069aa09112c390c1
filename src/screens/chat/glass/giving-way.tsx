import { StyleSheet, type ViewProps } from 'react-native';
import { usePart } from '@/basics/use-part';
import { Fading } from './fading';
import type { GlassState } from './scroll-activity';
import type { ChatGlass } from './use-scroll-glass';

type GivingWayProps = ViewProps & {
  glass: ChatGlass;
  /** When it does. */
  when: keyof GlassState;
  /** It stays as it is. */
  isHeld?: boolean;
};

/** What lies over the timeline: it fades while that is scrolled, and can't be touched then. */
export function GivingWay({ glass, when, isHeld = false, style, ...view }: GivingWayProps) {
  const isFaded = usePart(glass, state => state[when]) && !isHeld;
  return <Fading aria-hidden={isFaded} {...view} isFaded={isFaded} style={[style, isFaded && styles.untouchable]} />;
}

const styles = StyleSheet.create({ untouchable: { pointerEvents: 'none' } });
