import { takeBackRequest } from '@/platform/back-request';

export type FirstStep = 'create' | 'login' | 'restore';

let wanted: { step: FirstStep; releaseBack: () => void } | undefined;

/**
 * The start menu may stand alone, before the panel that it belongs to has loaded: the panel opens with what was chosen.
 * Until then "back" takes the choice back, and `goBack` is told.
 */
export function beginWith(step: FirstStep, goBack: () => void): void {
  takeFirstStep();
  const releaseBack = takeBackRequest(() => {
    takeFirstStep();
    goBack();
  });
  wanted = { step, releaseBack };
}

/** Counts once: later panels begin with the start menu. */
export function takeFirstStep(): FirstStep | undefined {
  const step = wanted?.step;
  wanted?.releaseBack();
  wanted = undefined;
  return step;
}
