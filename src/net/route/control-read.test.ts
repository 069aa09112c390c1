/*
 * Reads made-up replies under a limit of 20 bytes and checks which are parsed, which are refused,
 * and that a refusal aborts the controller. The sample JSON takes 17 bytes, so one copy fits the
 * limit and two don't. The limits by method and path and the two deadlines are tested apart from
 * the reading, the deadlines on fake timers.
 */
import { expect, test, vi } from 'vitest';
import {
  InvalidServerControlResponse,
  readServerControlJSON,
  serverControlReadDeadline,
  serverControlReadLimit,
} from './control-read';

const encode = (text: string) => new TextEncoder().encode(text);

/** A reply whose connection stays open unless it `ends`. */
function reply(chunks: readonly Uint8Array[], headers: Record<string, string> = {}, ends = true) {
  const body = new ReadableStream<Uint8Array>({
    start(stream) {
      for (const chunk of chunks) stream.enqueue(chunk);
      if (ends) stream.close();
    },
  });
  return new Response(body, { headers });
}

/**
 * Nine bytes come before the name and each Cyrillic letter takes two, so a cut after byte 10 falls
 * inside the first letter.
 */
const text = encode('{"name":"Ада"}');
const length = (bytes: number) => ({ 'content-length': String(bytes) });

// The second reply never closes, so its read can end only because the 17 declared bytes have
// arrived. The third declares 5 bytes, which don't count once a content encoding is named.
test.each([
  ['a letter split between two chunks', reply([text.slice(0, 10), text.slice(10)])],
  ['a complete reply whose connection stays open', reply([text], length(text.length), false)],
  ['an encoded reply of another length', reply([text], { ...length(5), 'content-encoding': 'gzip' })],
])('%s is read', async (_name, response) => {
  expect(await readServerControlJSON(response, new AbortController(), 20)).toEqual({ name: 'Ада' });
});

test.each([
  ['too long by its own word', reply([], length(21), false)],
  ['too long without a word', reply([text, text], {}, false)],
  ['shorter than declared', reply([text], length(text.length + 1))],
  ['longer than declared', reply([text], length(text.length - 1), false)],
  ['not UTF-8', reply([new Uint8Array([0x22, 0xff, 0x22])])],
  ['cut within a letter', reply([text.slice(0, 10)])],
  ['not JSON', reply([encode('<html>')])],
  ['without a body', new Response(null)],
])('a reply that is %s is refused, and its connection ends', async (_name, response) => {
  const controller = new AbortController();
  await expect(readServerControlJSON(response, controller, 20)).rejects.toThrow(InvalidServerControlResponse);
  expect(controller.signal.aborted).toBe(true);
});

// The sample arrives, but with no declared length the reader waits for more, and only the abort
// can end that wait.
test('an abort ends a stalled read', async () => {
  const controller = new AbortController();
  const read = readServerControlJSON(reply([text], {}, false), controller, 20);
  controller.abort();
  await expect(read).rejects.toMatchObject({ name: 'AbortError', message: 'Request aborted' });
});

// The query is cut off for GET alone, so a POST with a query matches no entry and has no limit.
test.each([
  ['/api/inbox?sender=1', 'get', 8_388_608],
  ['/api/presence', 'POST', 65_536],
  ['/api/presence?a=1', 'POST', undefined],
  ['/api/groups', 'GET', Number.POSITIVE_INFINITY],
  ['/api/envelope', 'POST', undefined],
])('the limit of %s by %s', (path, method, limit) => {
  expect(serverControlReadLimit(path, method)).toBe(limit);
});

test('a deadline lets a read go on while it moves, and not for ever', () => {
  vi.useFakeTimers();
  const expire = vi.fn();
  const moving = serverControlReadDeadline(expire);
  // Eleven steps of 10 s stay below the idle limit of 12 s each and reach 110 s. The next 10 s hit
  // the total of 120 s, before the idle timer would fire at 122 s.
  for (let bytes = 1; bytes < 12; bytes++) {
    vi.advanceTimersByTime(10_000);
    moving.progress(bytes);
  }
  expect(expire).not.toHaveBeenCalled();
  vi.advanceTimersByTime(10_000);
  expect(moving.reason).toBe('total');

  const stalled = serverControlReadDeadline(expire);
  stalled.progress(5);
  vi.advanceTimersByTime(10_000);
  // The count is still 5, so the idle timer isn't set anew and fires at 12 s.
  stalled.progress(5);
  vi.advanceTimersByTime(2000);
  expect(stalled.reason).toBe('idle');
  expect(expire).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
