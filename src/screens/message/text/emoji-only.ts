// A base is a pictograph that is an emoji, or that Unicode keeps free for one to come.
const BASE = String.raw`(?:(?=\p{Extended_Pictographic})[\p{Emoji}\p{Cn}]|\p{Emoji_Presentation})`;
const MODIFIERS = String.raw`[\ufe0f\u{1f3fb}-\u{1f3ff}]*`;
const UNIT = [
  String.raw`\p{RI}{2}`,
  String.raw`[#*0-9]\ufe0f?\u20e3`,
  String.raw`(?!\p{RI})${BASE}${MODIFIERS}(?:\u200d${BASE}${MODIFIERS})*(?:[\u{e0020}-\u{e007e}]+\u{e007f})?`,
].join('|');
// One unit at a time: over a whole text the forms could be divided in too many ways.
const UNITS = new RegExp(UNIT, 'gu');

export function isEmojiOnlyMessage(text: string): boolean {
  return countEmoji(text) > 0;
}

export function isSingleEmojiMessage(text: string): boolean {
  return countEmoji(text) === 1;
}

/** 0 for a text that holds anything else. */
function countEmoji(text: string): number {
  let count = 0;
  const rest = text.replace(UNITS, () => {
    count += 1;
    return '';
  });
  return rest.trim() ? 0 : count;
}
