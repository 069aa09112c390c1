/*
 * Puts counts into translated lines for the subtitles and captions of the pages.
 */
import { t } from '@/core/i18n/language';
import type { ChallengeThread } from '@/model/activities/challenge/threads';

/** As “Responded 2 of 5”. */
export function answeredLine({ contributions, root }: ChallengeThread): string {
  // The total is what the root packet states, not the length of a list of participants.
  return `${t('Ответили')} ${contributions.length} ${t('из')} ${root.packet.participantCount}`;
}

export const peopleLine = (count: number): string => t('Участников: {0}', [count]);

/** As “Step 2 of 5”. `place` counts from 0. */
export const stepLine = (place: number, count: number): string => `${t('Шаг')} ${place + 1} ${t('из')} ${count}`;
