/*
 * Checks how discussions about voice messages are read out of ordinary replies: the wording of a
 * quote, the order and belonging of questions and answers, and the cases where no reply may be
 * made. Small builders make the entries. Most checks build an index from nothing; some keep one
 * finder over several calls to see what it remembers.
 */
import { expect, test } from 'vitest';
import { parseVoiceDiscussionQuote, voiceDiscussionQuote } from '@/core/formats/voice-discussion.words';
import { language } from '@/core/i18n/language';
import { entryKey, readableText, type ToolEntry } from '@/model/activities/packet-text';
import type { ChatMessage, ReplyReference } from '@/model/messages/message-records';
import { createVoiceDiscussions, voiceDiscussionReply } from './discussion-index';

/**
 * The index leaves out entries whose reference `isMessageRef` refuses, hence authors of 64 letters
 * and ids of 32 digits instead of short names.
 */
const [anna, boris] = ['a', 'b'].map(letter => letter.repeat(64)) as [string, string];
const idOf = (number: number) => String(number).padStart(32, '0');

/**
 * The number is both id and time, so a higher one is also a later message. `more` comes last and
 * can replace any of it.
 */
const entry = (author: string, number: number, more: Partial<ChatMessage>): ToolEntry => ({
  author,
  message: { id: idOf(number), from: 'peer', text: '', time: number, status: 'delivered', ...more },
});
/**
 * A new finder each time, so nothing is carried over from an earlier call.
 */
const buildVoiceDiscussionIndex = (entries: readonly ToolEntry[]) => createVoiceDiscussions()(entries);
const voice = (seconds: number) => ({ mime: 'audio/mp4', duration: seconds * 1000, bytes: 9 }) as const;
const reply = (to: ToolEntry, text: string): ReplyReference => ({ id: to.message.id, author: to.author, text });

// The first row is 60 + 5 seconds, hence 65000. The refused ones differ from a good quote by
// little: one digit for the minutes, 65 seconds, a space too many, or words for an answer without
// its arrow.
test.each([
  ['🎙 01:05 · Вопрос к голосовому', { kind: 'question', atMs: 65_000 }],
  ['↳ 🎙 00:14 · Antwort auf die Frage', { kind: 'answer', atMs: 14_000 }],
  ['🎙 1:05 · Вопрос к голосовому', undefined],
  ['🎙 01:65 · Вопрос к голосовому', undefined],
  ['🎙 01:05 · Вопрос к голосовому ', undefined],
  ['🎙 01:05  · Вопрос к голосовому', undefined],
  ['🎙 01:05 · Ответ на вопрос', undefined],
  ['Вопрос к голосовому', undefined],
] as const)('%s', (text, quote) => {
  expect(parseVoiceDiscussionQuote(text)).toEqual(quote);
  if (!quote) return;
  // The way back: what was read must give the very same text in one of the two languages.
  expect(['ru', 'de'].map(each => voiceDiscussionQuote(quote, each as 'ru'))).toContain(text);
  // Everybody reads it in their own language.
  expect(readableText(text)).toBe(voiceDiscussionQuote(quote, language()));
});

test('questions and answers stand at their moments, whoever wrote them in whatever language', () => {
  const root = entry(anna, 1, { voice: voice(20) });
  const first = buildVoiceDiscussionIndex([root]);
  // The reply is made from an index that already knows the root; without a thread there would be
  // nothing to quote.
  const late = entry(boris, 2, {
    text: 'And here?',
    replyTo: voiceDiscussionReply(first, { root, atMs: 14_000 }, 'en')!,
  });
  // Sent after `late` but about an earlier moment, so it must come first. It is a voice message as
  // well, yet starts no thread of its own, as it quotes a moment.
  const early = entry(boris, 3, { voice: voice(3), replyTo: voiceDiscussionReply(first, { root, atMs: 5000 }, 'de')! });
  const second = buildVoiceDiscussionIndex([root, late, early]);
  const answer = entry(anna, 4, {
    text: 'There',
    replyTo: voiceDiscussionReply(second, { root, atMs: 14_000, question: late }, 'fr')!,
  });
  // Quotes the question's own words and no moment, which still counts as an answer.
  const plain = entry(anna, 5, { text: 'Sure', replyTo: reply(late, 'And here?') });
  // Names 5 seconds while its question stands at 14, so it is left out.
  const wrong = entry(anna, 6, { text: 'No', replyTo: reply(late, '↳ 🎙 00:05 · Ответ на вопрос') });
  // One second past the end of a voice message of 20 seconds.
  const beyond = entry(boris, 7, { voice: voice(3), replyTo: reply(root, '🎙 00:21 · Вопрос к голосовому') });
  const all = [root, late, early, answer, plain, wrong, beyond];
  const built = buildVoiceDiscussionIndex(all);
  // Only the root has a thread; the other six give undefined.
  expect(all.map(each => built.thread(entryKey(each)))).toEqual([
    {
      root,
      questions: [
        { entry: early, atMs: 5000, answers: [] },
        { entry: late, atMs: 14_000, answers: [answer, plain] },
      ],
    },
    ...Array.from({ length: 6 }),
  ]);
  const partakers = (entries: readonly ToolEntry[], index = buildVoiceDiscussionIndex(entries)) =>
    entries.filter(each => index.target(each));
  expect(partakers(all)).toEqual([root, late, early, answer, plain]);

  const find = createVoiceDiscussions();
  const index = find(all);
  // Neither a voice message nor a reply, so the same index object comes back.
  expect(find([...all, entry(anna, 8, { text: 'Lunch?' })])).toBe(index);
  const yes = entry(anna, 8, { text: 'Yes', replyTo: reply(early, 'And here?') });
  expect(partakers([yes], find([...all, yes]))).toEqual([yes]);
  // Once `early` has gone, the answer to it drops out too, while the other question keeps its own.
  expect(partakers([yes, early, answer], find(all.filter(each => each !== early)))).toEqual([answer]);

  // What stands twice takes no part, and neither does what belonged to it.
  expect(partakers([...all, { ...late }])).toEqual([root, early]);
  // Without a usable root no question has a thread, and the answers fall with the questions.
  const deleted = { ...root, message: { ...root.message, deleted: true } };
  expect(partakers([deleted, ...all.slice(1)])).toEqual([]);
});

test('what has gone, or stands at another moment, gets no question and no answer', () => {
  // Lasts 20500 ms, so 20000 is the last whole second that can be asked about.
  const root = entry(anna, 1, { voice: voice(20.5) });
  const question = entry(boris, 2, { text: 'Here?', replyTo: reply(root, '🎙 00:14 · Вопрос к голосовому') });
  const answer = entry(anna, 3, { text: 'Yes', replyTo: reply(question, '↳ 🎙 00:14 · Ответ на вопрос') });
  const index = buildVoiceDiscussionIndex([root, question, answer]);
  const other = entry(anna, 4, { voice: voice(20) });
  // In turn: past the end, not a whole second, a voice message the index does not know, a moment
  // other than the question's, an answer in place of a question, and a question that is not there.
  for (const moment of [
    { root, atMs: 21_000 },
    { root, atMs: 14_500 },
    { root: other, atMs: 0 },
    { root, atMs: 13_000, question },
    { root, atMs: 14_000, question: answer },
    { root, atMs: 14_000, question: entry(boris, 5, {}) },
  ]) {
    expect(voiceDiscussionReply(index, moment, 'ru')).toBeUndefined();
  }
  expect(voiceDiscussionReply(index, { root, atMs: 20_000 }, 'ru')?.text).toBe('🎙 00:20 · Вопрос к голосовому');
});
