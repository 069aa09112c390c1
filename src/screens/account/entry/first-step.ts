export type FirstStep = 'create' | 'login';

let wanted: FirstStep | undefined;

/** The start menu may stand alone, before the panel that it belongs to has loaded: the panel opens with what was chosen. */
export function beginWith(step: FirstStep): void {
  wanted = step;
}

/** Counts once: later panels begin with the start menu. */
export function takeFirstStep(): FirstStep | undefined {
  const step = wanted;
  wanted = undefined;
  return step;
}
