import { expect, test } from 'vitest';
import { letter, peer } from '../letters/letters.fixture';
import type { SocialLetter } from '../letters/social-letter';
import { callEnvelopeLetter } from './call-envelope';

const ownKey = 'a'.repeat(64);

test.each<[Partial<SocialLetter>, boolean]>([
  [{}, true],
  [{ declinedAt: 5 }, false],
  [{ senderCopyHidden: true }, false],
  [{ from: 'peer' }, false],
  [{ mode: 'support' }, false],
])('a call opens only an envelope that both still have (%o)', (change, isFound) => {
  const letters = [letter('1', { mode: 'together', ...change })];
  const found = callEnvelopeLetter({ owner: ownKey, id: letters[0]!.id }, ownKey, peer, letters);
  expect(found).toBe(isFound ? letters[0] : undefined);
});
