import { createContext, useContext } from 'react';
import type { ImageRequireSource } from 'react-native';
import { t } from '@/core/i18n/language';
import { artwork } from '@/platform/artwork';
import { useActivityLayout } from '../../frame/activity-layout';
import { useActivityAppearance } from '../../frame/activity-styles';
import type { ChallengeScene } from '../../frame/looks/activity-look';
import { challengeLooks } from '../../frame/looks/activity-looks';
import type { Place } from '../../frame/looks/challenge-dress';

export const challengeArt = (name: string): ImageRequireSource => artwork(`challenge-reference/${name}`);

/** How challenges are dressed now. */
export function useChallengeLook() {
  const { id } = useActivityAppearance('challenge');
  return { id, ...challengeLooks[id].dress };
}

/** The page around it. */
export const ChallengeSceneContext = createContext<ChallengeScene>('list');

/** Where the things of the page are. A list is one that isn't empty any more. */
export function usePlace(): Place {
  const { places } = useChallengeLook();
  return places[useContext(ChallengeSceneContext)] ?? places.empty;
}

/** Turns lengths of the looks, in units of which a page has 190 across, into those of the screen. */
export function useUnits(): (units: number) => number {
  const { width } = useActivityLayout();
  return units => (units * width) / 190;
}

export type PageWords = { title: string; subtitle?: string | undefined };

/** What a text of a look says on this page, translated. */
export function lookText(says: string, { title, subtitle = '' }: PageWords): string {
  if (says === 'title') return title;
  return says === 'subtitle' ? subtitle : t(says, [subtitle]);
}
