import { t } from '@/core/i18n/language';
import type { ChallengeAction } from '../look/button';
import type { ChallengeSession } from '../session/use-challenge-session';

/** Opens a step as large as the screen lets it be. `isPlaying`: the later ones follow by themselves. */
export function playFrom(session: ChallengeSession, place: number, isPlaying: boolean): void {
  session.playback.show(place);
  session.playback.setPlaying(isPlaying);
  session.open('viewer');
}

export function playAction(session: ChallengeSession, primary: boolean): ChallengeAction {
  return {
    id: 'challenge-play',
    label: t('Смотреть цепочку'),
    primary,
    onPress: () => playFrom(session, 0, true),
  };
}
