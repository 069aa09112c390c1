import { hexToBytes } from '@noble/ciphers/utils.js';
import { expect, test } from 'vitest';
import { cipherSuite } from './cipher-suite';

// RFC 9180, A.2.1
const RECIPIENT = '8057991eef8f1f1af18f4a9491d16a1ce333f695d4db8e38da75975c4478e0fb';
const ENCAPSULATED = '1afa08d3dec047a643885163f1180476fa7ddb54c6a8029ea33f95796bf2ac4a';
const INFO = '4f6465206f6e2061204772656369616e2055726e';
const SEALED = '1c5250d8034ec2b784ba2cfd69dbdb8af406cfe3ff938e131f0def8c8b60b4db21993c62ce81883d2dd1b51a28';

test('what others have sealed for a key opens', async () => {
  const { hpke } = cipherSuite;
  const key = await hpke.importPrivateKey(hexToBytes(RECIPIENT));
  const [sender, sealed, info] = [ENCAPSULATED, SEALED, INFO].map(hexToBytes) as [Uint8Array, Uint8Array, Uint8Array];
  const text = await hpke.open(key, sender, sealed, info, new TextEncoder().encode('Count-0'));
  expect(new TextDecoder().decode(text)).toBe('Beauty is truth, truth beauty');
});
