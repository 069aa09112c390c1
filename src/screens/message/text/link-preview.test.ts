/*
 * Checks how the address for a link preview is found in a text, how the answer is read, and how
 * answers are cached. Two tables cover `firstPreviewUrl` and `parseLinkPreview`; the other tests
 * count the calls of a mock `fetch`, each with a cache of its own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { firstPreviewUrl, parseLinkPreview } from './link-preview';
import { createPreviewCache } from './preview-cache';

// Runs even after a failed test; a clock left faked would hold up the `setTimeout` of the last
// one.
afterEach(() => void vi.useRealTimers());

/**
 * Differs from `page.url` only in the fragment and the case of the host: both count as one page,
 * and the preview keeps the address asked for.
 */
const url = 'https://a.example/page#part';
const page = { url: 'https://A.example/page', title: 'A page', description: '' };
const image = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABAAAAAQ';

// A refused picture costs only the picture; another page or a title of 181 characters costs the
// whole preview.
test.each([
  ['another part of the page', page, { url, title: 'A page', description: '' }],
  ['a picture alone', { ...page, title: '', image }, { url, title: '', description: '', image }],
  [
    'a picture that may move',
    { ...page, image: 'data:image/gif;base64,AAAA' },
    { url, title: 'A page', description: '' },
  ],
  [
    'a picture that would fill the memory',
    { ...page, image: 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAVfAAAFXw' },
    { url, title: 'A page', description: '' },
  ],
  ['another page', { ...page, url: 'https://a.example/' }, null],
  ['nothing to show', { ...page, title: '' }, null],
  ['a title without end', { ...page, title: 'x'.repeat(181) }, null],
  ['no answer', null, null],
])('%s', (_, answer, preview) => {
  expect(parseLinkPreview(answer, url)).toEqual(preview);
});

test.each([
  ['a.com or b.com', 'https://a.com/'],
  ['I am ill.it hurts. Ich bin krank.es tut weh. Je suis malade.il le sait. Sono malata.io lo so', undefined],
  ['I am ill.it hurts, says www.a.it', 'https://www.a.it/'],
  ['a.it/b', 'https://a.it/b'],
  ['Была у врача.беременность подтвердилась, 90 руб.шт/день', undefined],
])('the server is asked for an address in “%s”, and never for words', (text, asked) => {
  expect(firstPreviewUrl(text)).toBe(asked);
});

// Two calls at once share one failed fetch. Its null holds for 59,999 ms and is dropped at 60,000.
// The second fetch is Anna's new try and the third is for Boris, who shares nothing with her.
test('one address is asked for once, and again when the answer is old', async () => {
  vi.useFakeTimers();
  const cache = createPreviewCache();
  const fetch = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue(page);
  expect(await Promise.all([cache.get('anna', url, fetch), cache.get('anna', url, fetch)])).toEqual([null, null]);
  vi.advanceTimersByTime(59_999);
  expect(await cache.get('anna', url, fetch)).toBeNull();
  vi.advanceTimersByTime(1);
  expect(await cache.get('anna', url, fetch)).toMatchObject({ title: 'A page' });
  expect(await cache.get('boris', url, fetch)).toMatchObject({ title: 'A page' });
  expect(fetch).toHaveBeenCalledTimes(3);
});

test('two questions run at a time, sixteen wait, and one more is forgotten', async () => {
  const cache = createPreviewCache();
  const answers: (() => void)[] = [];
  const fetch = vi.fn(() => new Promise<void>(resolve => answers.push(resolve)));
  const asked = Array.from({ length: 19 }, (_, index) => cache.get('anna', `https://a.example/${index}`, fetch));
  // No answer has been given yet, so this null can only come from the full queue: 2 + 16 = 18
  // places for 19 questions.
  expect(await asked[18]).toBeNull();
  expect(fetch).toHaveBeenCalledTimes(2);
  while (answers.length) {
    answers.shift()!();
    await vi.waitFor(() => expect(answers.length + fetch.mock.calls.length).toBeGreaterThan(0));
    // Lets the next waiting question start and add its resolver; else the loop could find the list
    // empty too early, and the rest would never be answered.
    await new Promise(resolve => setTimeout(resolve));
  }
  await Promise.all(asked);
  expect(fetch).toHaveBeenCalledTimes(18);
});
