/*
 * Checks that what the app itself wrote on a Russian phone reads in German, while people's own
 * words stay as sent. Each message goes through textForReader and quotedWords, which must agree
 * here.
 */
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '../messages/message-records';
import { photoPointActionQuote } from './photo-point/texts';
import { quotedWords, textForReader } from './quotes';

const root = { author: keyOf(1), id: idOf(1) };
const agreement = { ...root, text: photoPointActionQuote('agree', { x: 0.1, y: 0.2 }, root, 'ru') };

// Only the first line of a decision is the app's, so the lines after it stay. The last row keeps
// its Russian word, as the message that it answers holds no decision.
test.each<[string, string, Partial<ChatMessage>]>([
  ['Контакт: Vera', 'Kontakt: Vera', { sharedContact: { name: 'Vera', publicKey: keyOf(2) } }],
  ['Согласен', 'Einverstanden', { replyTo: agreement }],
  ['Согласен\nCake\nand tea', 'Einverstanden\nCake\nand tea', { replyTo: agreement }],
  ['Согласен', 'Согласен', { replyTo: { ...root, text: 'Cake?' } }],
])('"%s" from a Russian phone is "%s" to a German', (text, shown, options) => {
  applyLanguage('de');
  const message: ChatMessage = { id: idOf(2), from: 'peer', text, time: 1, status: 'delivered', ...options };
  expect(textForReader(message)).toBe(shown);
  expect(quotedWords(text, message)).toBe(shown);
});
