/*
 * Puts both questions to one table of texts: whether a text holds emoji and otherwise only white
 * space, and whether it holds exactly one.
 */
import { expect, test } from 'vitest';
import { isEmojiOnlyMessage, isSingleEmojiMessage } from './emoji-only';

// An unfinished sequence, such as a flag and a half, turns the whole text into 'text'.
test.each<[string, 'text' | 'emoji' | 'one emoji']>([
  ['', 'text'],
  ['  ', 'text'],
  ['👍', 'one emoji'],
  [' 👍🏽\n', 'one emoji'],
  ['👍\u00a0👍', 'emoji'],
  ['👩‍❤️‍👨', 'one emoji'],
  ['🇩🇪', 'one emoji'],
  ['🇩🇪🇫', 'text'],
  ['🏴󠁧󠁢󠁳󠁣󠁴󠁿', 'one emoji'],
  ['🏴\u{e0067}\u{e0062}', 'text'],
  ['1️⃣', 'one emoji'],
  ['#⃣', 'one emoji'],
  ['1', 'text'],
  ['™', 'one emoji'],
  ['★', 'text'],
  ['🏽👍', 'emoji'],
  ['👍\u200d', 'text'],
  ['👍a', 'text'],
])('%j is %s', (text, kind) => {
  expect([isEmojiOnlyMessage(text), isSingleEmojiMessage(text)]).toEqual([kind !== 'text', kind === 'one emoji']);
});
