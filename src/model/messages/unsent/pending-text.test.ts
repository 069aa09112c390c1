/*
 * Runs the changes of a chat's pending record against a variable in place of storage, with the
 * plain JSON text and no sealing. It also checks that one malformed entry makes reading fail.
 */
import { expect, test } from 'vitest';
import { preserveComposerText, readComposerTextRecovery, removeComposerText } from './pending-text';

const id = (digit: string) => digit.repeat(32);
const row = { id: id('1'), text: 'Hello' };

test('the record keeps each message once and goes with the last one', async () => {
  let stored: string | null = null;
  let writes = 0;
  const change = async (update: (text: string | null) => string | null) => {
    const next = update(stored);
    // An update that has nothing to change gives back the same text, which doesn't count as a
    // write.
    if (next !== stored) writes += 1;
    stored = next;
  };
  await preserveComposerText(change, 'a', row, 's');
  await preserveComposerText(change, 'a', row, 's');
  await preserveComposerText(change, 'b', row);
  expect(readComposerTextRecovery(stored)).toEqual([
    { binding: 'a', stamp: 's', row },
    { binding: 'b', row },
  ]);
  // The text alone reaches the limit of 512,000 characters, so the JSON around it takes the record
  // over.
  const long = { id: id('2'), text: 'a'.repeat(512_000) };
  await expect(preserveComposerText(change, 'a', long)).rejects.toThrow('Не удалось сохранить сообщение.');
  await removeComposerText(change, ['a'], id('2'));
  // Only the first `a` and `b` were written: the repeat, the refused long text and the removal of
  // an unknown id left the record alone.
  expect(writes).toBe(2);
  await removeComposerText(change, ['a']);
  await removeComposerText(change, ['b'], id('1'));
  expect(stored).toBeNull();
});

test.each([
  ['no list', {}],
  ['a short id', [{ binding: 'a', row: { id: '1'.repeat(31) } }]],
  ['a wrong stamp', [{ binding: 'a', stamp: 1, row: { id: id('1') } }]],
])('a damaged record is refused as a whole: %s', (_, value) => {
  expect(() => readComposerTextRecovery(JSON.stringify(value))).toThrow('Не удалось прочитать черновик.');
});
