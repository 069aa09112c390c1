/*
 * Checks that one account can't fill the server's storage, neither with device after device nor
 * with key packages for one device. The same signing key and card serve throughout: each
 * registration writes a new random device into the card and signs it anew. The packages are
 * counted in the database itself after the server has ended.
 */
import { randomBytes } from 'node:crypto';
import { ed25519 } from '@noble/curves/ed25519.js';
import { expect, it } from 'vitest';
import { deviceCardBytes, keyPackageBytes } from '@/native/secure-engine/signed-bytes';
import { keptServer } from './testing/kept-server';
import { randomHex, registeredPerson } from './testing/test-person';

it('a changed app fills no disk with devices and their key packages', async () => {
  const kept = keptServer({ hasSecureRelay: true });
  const anna = await registeredPerson('anna', await kept.start());
  const post = async (path: string, body: object) => (await anna.post(`/api/secure-messaging/v3/${path}`, body)).status;
  const secretKey = randomBytes(32);
  const sign = (bytes: Uint8Array) => Buffer.from(ed25519.sign(bytes, secretKey)).toString('hex');
  const card = {
    v: 3 as const,
    account: anna.key,
    accountId: anna.accountId,
    device: '',
    signatureKey: Buffer.from(ed25519.getPublicKey(secretKey)).toString('hex'),
    keyPackage: randomHex(1000),
    createdAt: Date.now(),
    expiresAt: Date.now() + 600_000,
  };
  const register = async () => {
    // Set before signing, since the signature must fit the card as it is sent.
    card.device = randomHex(32);
    return post('devices', { ...card, signature: sign(deviceCardBytes(card)) });
  };

  expect(await register()).toBe(200);
  for (let round = 0; round < 5; round++) {
    const packages = Array.from({ length: 8 }, () => {
      const entry = { ...card, id: randomHex(64) };
      return { ...entry, signature: sign(keyPackageBytes(entry)) };
    });
    expect(await post('key-packages/publish', { device: card.device, packages })).toBe(200);
  }
  const { device } = card;
  // With the first one this makes 50 registrations, and the next is refused although these 49 were
  // revoked: revoking gives no room back.
  for (let count = 1; count < 50; count++) {
    expect(await register()).toBe(200);
    await post('revoke', { device: card.device });
  }
  expect(await register()).toBe(429);

  const packages = await kept.end(database =>
    database.prepare('SELECT COUNT(*) AS count FROM secure_packages WHERE device = ?').get(device),
  );
  // Five rounds of eight were accepted, 40 in all, and 32 of them are kept.
  expect(packages).toEqual({ count: 32 });
});
