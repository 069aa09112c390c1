import type { FiveTexts, HelpActionStep } from './action-step';
import { helpActionCatalogue, platformStepDetails } from './steps.words';

const places: { readonly [language: string]: number } = { ru: 0, de: 2, fr: 3, it: 4 };
const ENGLISH = 1;

/** The three steps of a topic in a language of the interface; none for what is no topic. */
export function helpActionSteps(action: string, platform: string, language: string): HelpActionStep[] {
  const code = language.toLowerCase().split(/[-_]/)[0]!;
  const place = Object.hasOwn(places, code) ? places[code]! : ENGLISH;
  const steps = Object.hasOwn(helpActionCatalogue, action) ? helpActionCatalogue[action]! : [];
  return steps.map(step => ({
    scene: step.scene,
    phase: step.phase,
    gesture: step.gesture,
    title: step.title[place]!,
    detail: detailOn(platform, action, step)[place]!,
  }));
}

function detailOn(platform: string, action: string, step: HelpActionStep<FiveTexts>): FiveTexts {
  const replacement = platformStepDetails.find(
    other => other.action === action && other.phase === step.phase && other.platform === platform,
  );
  return replacement?.detail ?? step.detail;
}
