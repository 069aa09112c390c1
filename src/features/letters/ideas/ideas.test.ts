/*
 * Checks the steps from served data to a letter: parsing a catalogue, filtering it, writing a
 * price and making the text of an offer. A small builder gives a valid idea, so a test names just
 * the fields that it is about.
 */
import { expect, test } from 'vitest';
import { type IdeaCatalog, newIdea, offerEnvelope, offerPrice, type PartnerIdea, parseIdeaCatalog } from './catalogue';
import { foundIdeas, ideaChoices } from './idea-filters';

const id = 'a'.repeat(32);
/**
 * `more` is spread last, so a test can also spoil the defaults, such as `active` or `title`.
 */
const idea = (more: Partial<PartnerIdea> = {}): PartnerIdea => ({
  ...newIdea('ru', id),
  title: 'A walk',
  text: 'To the sea.',
  ...more,
});

test('an offer becomes the words of a letter', () => {
  const { text } = offerEnvelope(idea({ partner: 'The Pier', promoCode: 'SEA', url: 'https://pier.example/' }));
  expect(text).toBe('To the sea.\n\nThe Pier\n\nSEA\n\nhttps://pier.example/');
});

test.each<[string, Partial<PartnerIdea>]>([
  ['Предложение недоступно.', { active: false }],
  ['Предложение недоступно.', { title: 'x'.repeat(81) }],
  ['Предложение недоступно.', { text: ' \n' }],
  ['Неверная ссылка предложения.', { url: 'http://pier.example/' }],
  ['Неверная ссылка предложения.', { url: 'https://me@pier.example/' }],
  ['Предложение слишком длинное для конверта.', { text: 'x'.repeat(4001) }],
])('no letter is made of a bad offer: %s', (failure, more) => {
  // The call is wrapped in a function because `toThrow` has to make it itself to catch the error.
  expect(() => offerEnvelope(idea(more))).toThrow(failure);
});

test('what is bound to no place fits each, and a place that is gone hides nothing', () => {
  const items = [idea({ cities: ['Омск'] }), idea({ regions: ['Алтай'] }), idea()];
  const catalog: IdeaCatalog = { items, settings: { regionalFilters: true }, model: 'ru' };
  expect(ideaChoices(catalog).places).toEqual(['Алтай', 'Омск']);
  const found = (place: string) => foundIdeas(catalog, { category: '', place, language: '' });
  // 'Омск' finds its own idea and the unbound one. 'Тверь' is named by no idea, so it is ignored
  // and all three come back.
  expect([found('Омск'), found('Тверь')]).toEqual([[items[0], items[2]], items]);
});

test('whatever the server sends, the catalogue can be shown', () => {
  const served = {
    model: 'ru',
    settings: {},
    items: [{ id, title: 'A walk', theme: 'sky', amount: '5', later: 1 }, { title: 1 }],
  };
  const { items } = parseIdeaCatalog(served);
  // The second item, with no id and a number for a title, is dropped. In the first, the theme
  // 'sky' and the amount given as text give way to the defaults, while the unknown field `later`
  // is kept.
  expect(items).toEqual([{ ...newIdea('ru', id), title: 'A walk', later: 1 }]);
  expect(offerPrice(items[0]!, 'ru')).toBe('');
  // 'XX' is no three-letter currency code, yet the price must still come out as text.
  expect(offerPrice(idea({ amount: 5, currency: 'XX' }), 'eea')).toBe('5 XX');
});
