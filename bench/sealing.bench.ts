/*
 * Measures how much slower the app's sealing is than bare calls of the cipher library, and whether
 * its hex codecs keep up with the library's. One fresh identity serves the whole run: first for a
 * thousand short packets to one contact, then for a small and a large value that are sealed,
 * opened and turned into hex and back. `wanted` is baseline time over candidate time, so 1 / 1.3
 * lets the candidate take 1.3 times as long.
 */
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { bytesToHex, hexToBytes } from '@noble/ciphers/utils.js';
import { idOf } from '@/basics/numbered-ids.fixture';
import { hex, unhex } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { type PeerPacket, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { compare } from './compare';

const identity = makeIdentity(randomBytes);
const historyKey = hexToBytes(identity.historyKey);
const encoder = new TextEncoder();
const decoder = new TextDecoder();

const peer = makeIdentity(randomBytes).publicKey;
const packets = Array.from(
  { length: 1000 },
  (_, index): PeerPacket => ({
    v: 1,
    id: idOf(index),
    from: identity.publicKey,
    to: peer,
    mode: 'vps-relay',
    time: 1_760_000_000_000 + index,
    type: 'text',
    data: { text: `Сообщение ${index}` },
  }),
);

// At most 1.5 times as long as the boxes alone, of bytes that are ready: the key that both share is derived once.
const clear = packets.map(packet => encoder.encode(JSON.stringify(packet)));
await compare('sealing 1,000 short packets to one contact', {
  wanted: 1 / 1.5,
  baseline: () => {
    for (const bytes of clear) xsalsa20poly1305(historyKey, randomBytes(24)).encrypt(bytes);
  },
  candidate: () => {
    for (const packet of packets) seal(packet, identity, randomBytes);
  },
});

for (const [size, length] of [
  ['4 KB', 4096],
  ['1 MB', 1 << 20],
] as const) {
  // `repeat` drops the fraction: 4096 / 11 is about 372.4, so the small text has 372 * 11 = 4092
  // characters and the large one 1,048,575.
  const value = { text: 'a message, '.repeat(length / 11) };
  const sealed = encryptLocal(value, identity, randomBytes);

  // At most 1.3 times the bare calls in a row.
  await compare(`sealing ${size}`, {
    wanted: 1 / 1.3,
    baseline: () => {
      const nonce = randomBytes(24);
      const ciphertext = xsalsa20poly1305(historyKey, nonce).encrypt(encoder.encode(JSON.stringify(value)));
      return JSON.stringify({ nonce: bytesToHex(nonce), ciphertext: bytesToHex(ciphertext) });
    },
    candidate: () => encryptLocal(value, identity, randomBytes),
  });
  await compare(`opening ${size}`, {
    wanted: 1 / 1.3,
    // Opens what `encryptLocal` wrote, so it depends on that staying JSON with a hex nonce and
    // ciphertext under `historyKey`. With another format this baseline throws before anything is
    // compared.
    baseline: () => {
      const { nonce, ciphertext } = JSON.parse(sealed);
      return JSON.parse(
        decoder.decode(xsalsa20poly1305(historyKey, hexToBytes(nonce)).decrypt(hexToBytes(ciphertext))),
      );
    },
    candidate: () => decryptLocal(sealed, identity),
  });

  const bytes = randomBytes(length);
  const text = hex(bytes);
  await compare(`hex of ${size}`, { wanted: 1, baseline: () => bytesToHex(bytes), candidate: () => hex(bytes) });
  await compare(`${size} from hex`, { wanted: 1, baseline: () => hexToBytes(text), candidate: () => unhex(text) });
}
