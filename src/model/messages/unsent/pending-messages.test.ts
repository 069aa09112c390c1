/*
 * Follows the messages of one chat from being shown, through saving, to sending, and through what
 * can stop them: a save that throws, a refusal from `accepted`, a clear during an attempt. Each
 * test opens its own chat, whose callbacks write to one log, so the order of steps can be compared
 * as a list.
 */
import { expect, test } from 'vitest';
import { PendingComposerText } from './pending-messages';

const id = (digit: string) => digit.repeat(32);
const row = (digit: string, time: number, from: 'me' | 'peer' = 'me') => ({ id: id(digit), time, from });
type Row = ReturnType<typeof row>;

function openChat() {
  const log: string[] = [];
  const pending = new PendingComposerText<Row>(
    () => log.push('changed'),
    (one, other) => one.time - other.time,
  );
  // The order is that of the parameters of `enqueue` and `recover`, so the result can be spread
  // into either.
  const steps = (name: string) =>
    [
      async () => void log.push(`save ${name}`),
      async () => void log.push(`send ${name}`),
      () => void log.push(`cancel ${name}`),
    ] as const;
  return { log, pending, steps };
}

test('a message is shown at once, saved, then sent', async () => {
  const { log, pending, steps } = openChat();
  const durable = [row('1', 1, 'peer'), row('2', 5)];
  expect(pending.rows(durable)).toBe(durable);
  const sending = pending.enqueue(row('1', 3), ...steps('1'), accepted => log.push(`accepted ${accepted[0]}`));
  // `accepted` runs before `enqueue` first waits, and before the attempt reports a change.
  expect(log[0]).toBe('accepted 1');
  expect(pending.sending(id('1'))).toBe(true);
  expect(pending.retry(id('1'))).toBe(pending.retry(id('1')));
  expect(pending.rows(durable).map(shown => shown.time)).toEqual([1, 3, 5]);
  expect(pending.rows(durable)).toBe(pending.rows(durable));
  const saved = [durable[0]!, row('1', 3), durable[1]!];
  // The history now holds the row of time 3 too. It compares as equal to the pending one, which
  // isn't inserted a second time.
  expect(pending.rows(saved)).toEqual(saved);
  await sending;
  expect(log.filter(step => step !== 'changed')).toEqual(['accepted 1', 'save 1', 'send 1']);
  expect(pending.rows(saved)).toBe(saved);
});

test('a message whose saving fails stays and can be sent again', async () => {
  const { log, pending, steps } = openChat();
  let isFull = true;
  const [, send, cancel] = steps('1');
  // It fails at once, not through a promise.
  const save = () => {
    if (isFull) throw new Error('No space');
    return Promise.resolve();
  };
  await expect(pending.enqueue(row('1', 1), save, send, cancel, () => {})).rejects.toThrow('No space');
  expect([pending.error(id('1')), pending.sending(id('1'))]).toEqual(['No space', false]);
  // The failed entry still has this id, so `recover` leaves it alone: the retry below logs `send
  // 1`, not `send another`.
  pending.recover(row('1', 1), ...steps('another'));
  isFull = false;
  await pending.retry(id('1'));
  expect(log).toContain('send 1');
  expect([pending.has(id('1')), pending.retry(id('1'))]).toEqual([false, undefined]);
});

test('a message of an earlier run waits for the user; a cancelled one is not sent', async () => {
  const { log, pending, steps } = openChat();
  pending.recover(row('1', 1), ...steps('1'));
  expect([pending.error(id('1')), log]).toEqual(['Не доставлено', []]);
  const refused = pending.enqueue(row('2', 2), ...steps('2'), () => {
    throw new Error('refused');
  });
  await expect(refused).rejects.toThrow('refused');
  expect([pending.has(id('2')), log]).toEqual([false, ['cancel 2']]);
  const sending = pending.retry(id('1'));
  pending.clear();
  await expect(sending).rejects.toThrow('Отправка отменена.');
  // `retry` calls the save at once and then reports the change; `clear` cancels before the attempt
  // goes on, which then finds its entry gone and rejects without sending.
  expect(log).toEqual(['cancel 2', 'save 1', 'changed', 'cancel 1']);
});
