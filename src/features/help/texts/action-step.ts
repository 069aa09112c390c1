export type HelpScene =
  | 'profile'
  | 'password'
  | 'invite'
  | 'compose'
  | 'menu'
  | 'voice'
  | 'unread'
  | 'group'
  | 'call'
  | 'sound'
  | 'envelope'
  | 'camera'
  | 'theme'
  | 'location'
  | 'backup'
  | 'support'
  | 'legal';

/** What the finger does in the picture; with `none` there is something to read, check or keep. */
export type HelpGesture = 'tap' | 'hold' | 'swipe' | 'none';

/** One of the three steps of something that people do, with its texts as a `Text`. */
export type HelpActionStep<Text = string> = {
  scene: HelpScene;
  phase: 1 | 2 | 3;
  gesture: HelpGesture;
  title: Text;
  detail: Text;
};

/** In Russian, English, German, French and Italian. */
export type FiveTexts = readonly [string, string, string, string, string];

export function step(
  scene: HelpScene,
  phase: 1 | 2 | 3,
  gesture: HelpGesture,
  title: FiveTexts,
  detail: FiveTexts,
): HelpActionStep<FiveTexts> {
  return { scene, phase, gesture, title, detail };
}

/** By topic, three for each. */
export type HelpSteps = { readonly [topic: string]: readonly HelpActionStep<FiveTexts>[] };
