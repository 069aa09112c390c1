/*
 * Tries the limit at its edge: four messages with files pass, five don't.
 */
import { expect, test } from 'vitest';
import { assertFileRelayLimit, canRelayFiles, FILE_RELAY_LIMIT_NOTICE } from './relay-limit';

const text = {};
const both = { attachment: {}, voice: {} } as Parameters<typeof canRelayFiles>[0][number];

test('four files go at once, with as many texts as there are', () => {
  // Four times `both`, each counted once despite its two media, and three texts that count
  // nothing.
  const most = [text, both, both, text, both, both, text];
  expect([canRelayFiles([]), canRelayFiles(most), canRelayFiles([...most, both])]).toEqual([true, true, false]);
  expect(() => assertFileRelayLimit([...most, both])).toThrow(FILE_RELAY_LIMIT_NOTICE);
});
