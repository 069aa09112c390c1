import type { ImageRequireSource } from 'react-native';
import { artwork } from '@/platform/artwork';
import { useActivityLayout } from '../../frame/activity-layout';
import { useActivityAppearance } from '../../frame/activity-styles';
import { challengeLooks } from '../../frame/looks/activity-looks';

export const challengeArt = (name: string): ImageRequireSource => artwork(`challenge-reference/${name}`);

/** How challenges are dressed now. */
export function useChallengeLook() {
  const { id } = useActivityAppearance('challenge');
  return { id, ...challengeLooks[id].dress };
}

/** At both sides of a page, in its units. */
export const PAGE_MARGIN = 8;

/** Turns lengths of the looks, in units of which a page has 190 across, into those of the screen. */
export function useUnits(): (units: number) => number {
  const { width } = useActivityLayout();
  return units => (units * width) / 190;
}
