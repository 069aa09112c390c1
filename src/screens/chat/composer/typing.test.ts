/*
 * Runs typing sessions against a mocked server on fake time, checking which signals go out and
 * which answers count. The mock is shared by the tests, so its calls are cleared before each.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { openTyping } from './typing';

const target = { peer: 'b'.repeat(64) };
const answer = { peers: [] as string[] };
const typing = vi.fn(async (_body: object) => answer);
/** What was signalled, true for typing; status reads are left out. */
const signals = () => typing.mock.calls.flatMap(([body]) => ('active' in body ? [body.active] : []));

beforeEach(() => {
  vi.useFakeTimers();
  typing.mockClear();
});
afterEach(() => void vi.useRealTimers());

test('typing is told now and then, and its end once', async () => {
  const chat = openTyping({ typing }, target);
  // Letters come at 0, 500 and so on to 4500 ms. With 2000 ms between signals, those at 0, 2000
  // and 4000 are told. The pause of 3000 ms then ends at 7500, within the next wait.
  for (let letters = 1; letters <= 10; letters++) {
    chat.change('x'.repeat(letters));
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(signals()).toEqual([true, true, true]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(signals()).toEqual([true, true, true, false]);
  chat.change('y');
  const other = openTyping({ typing }, { groupId: 'c'.repeat(32) });
  // Typing in the second chat first stops the one in `chat`: hence false between the two trues.
  other.change('z');
  expect(signals().slice(4)).toEqual([true, false, true]);
  other.close();
  chat.close();
  expect(signals().slice(7)).toEqual([false]);
  typing.mockClear();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(typing).not.toHaveBeenCalled();
});

test('an old answer never replaces a newer one, and a chat that is gone is not asked again', async () => {
  let answerRead = (_answer: typeof answer) => {};
  // Catches the read that `openTyping` starts at once, so request 1 stays open while request 2,
  // the signal, is answered.
  typing.mockImplementationOnce(
    () =>
      new Promise(resolve => {
        answerRead = resolve;
      }),
  );
  const chat = openTyping({ typing }, target);
  typing.mockResolvedValueOnce({ peers: [target.peer] });
  chat.change('x');
  await vi.advanceTimersByTimeAsync(0);
  answerRead({ peers: [] });
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.peers()).toEqual([target.peer]);
  // The poll at 1500 ms meets this 404, which empties the list.
  typing.mockRejectedValue(new ServerRequestError('Чат не найден.', 404));
  await vi.advanceTimersByTimeAsync(1500);
  expect(chat.peers()).toEqual([]);
  typing.mockClear();
  await vi.advanceTimersByTimeAsync(1400);
  expect(typing).not.toHaveBeenCalled();
  chat.close();
});
