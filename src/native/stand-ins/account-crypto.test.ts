import { createDecipheriv, createHmac, pbkdf2Sync } from 'node:crypto';
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { expect, test } from 'vitest';
import { accountCryptoStandIn as module } from './account-crypto';

/** The shared key of the example pair in the NaCl paper. */
const KEY = '1b27556473e985d462cd51197a9a46c76009549eac6474f206c4ee0844f68389';
let jobs = 0;
const job = () => (++jobs).toString(16).padStart(32, '0');

test('a box is the one that other NaCl libraries write, and opens with its key only', async () => {
  const nonce = '69696ee955b62b73cd62bda875fc73d68219e0036b7a0b37';
  const clear = 'Привет, \uFEFF"мир" 👋';
  const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
  const ciphertext = hex(
    xsalsa20poly1305(Buffer.from(KEY, 'hex'), Buffer.from(nonce, 'hex')).encrypt(Buffer.from(clear)),
  );
  expect(await module.localDecrypt(JSON.stringify({ nonce, ciphertext }), KEY, job())).toBe(clear);
  await expect(
    module.mediaOpenSecretbox(JSON.stringify({ nonce, ciphertext }), KEY.replace('1', '2'), job()),
  ).rejects.toThrow('authentication');
  await expect(module.mediaOpenSecretbox('{"nonce":"00","ciphertext":""}', KEY, job())).rejects.toThrow('Invalid');
});

test('a box for a peer has the key that the NaCl paper derives for this pair', async () => {
  const alicePublic = '8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a';
  const bobSecret = '5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb';
  const box = await module.mediaSealBox('{"v":1}', alicePublic, bobSecret, job());
  expect(await module.mediaOpenSecretbox(box, KEY, job())).toBe('{"v":1}');
  expect(await module.mediaOpenBox(box, alicePublic, bobSecret, job())).toBe('{"v":1}');
  await expect(module.mediaSealBox('{}', '0'.repeat(64), bobSecret, job())).rejects.toThrow('Invalid');
});

test('a canceled job still settles, and only it', async () => {
  const id = job();
  const stopped = module.localEncrypt('text', KEY, id);
  const other = module.localEncrypt('text', KEY, job());
  await module.cancelLocalCrypto(id);
  await expect(stopped).rejects.toThrow('canceled');
  expect(await module.localDecrypt(await other, KEY, job())).toBe('text');
});

test('a large text opens piece by piece, without splitting a character', async () => {
  const clear = JSON.stringify(`${'a'.repeat(131_006)}👩‍🚀${'я'.repeat(200_000)}`);
  const { nonce, ciphertext } = JSON.parse(await module.localEncrypt(clear, KEY, job()));
  const rest: string = ciphertext.slice(32);
  const open = async (id: string, body: string) => {
    await module.archiveOpen(KEY, nonce, ciphertext.slice(0, 32), body.length / 2, id);
    for (let start = 0, index = 0; start < body.length; start += 262_144, index++) {
      await module.archiveAppend(id, index, body.slice(start, start + 262_144));
    }
    await module.archiveAuthenticate(id);
  };
  const id = job();
  await open(id, rest);
  let text = '';
  for (let index = 0, done = false; !done; index++) {
    expect(index).toBeLessThan(Math.ceil(rest.length / 2 / 131_008) + 2);
    const piece = await module.archiveRead(id, index);
    expect(piece.text.length).toBeLessThanOrEqual(131_075);
    expect(piece.text.isWellFormed()).toBe(true);
    text += piece.text;
    done = piece.done;
  }
  expect(text).toBe(clear);
  await module.archiveClose(id);
  await module.archiveClose(id);
  await expect(module.archiveRead(id, 0)).rejects.toThrow('closed');

  const altered = job();
  await expect(open(altered, `${rest.slice(0, -1)}${rest.endsWith('0') ? '1' : '0'}`)).rejects.toThrow(
    'authentication',
  );
  await expect(module.archiveRead(altered, 0)).rejects.toThrow('Invalid');
});

test('passwords and keys give what any standard library gives', async () => {
  const salt = '000102030405060708090a0b0c0d0e0f';
  const derived = pbkdf2Sync('пароль', Buffer.from(salt, 'hex'), 600_000, 64, 'sha256').toString('hex');
  expect(await module.derive('пароль', salt)).toEqual({ key: derived.slice(0, 64), proof: derived.slice(64) });
  expect(await module.backupDerive('пароль', salt)).toBe(derived.slice(0, 64));
  expect(await module.recoveryMaterial(KEY, 'encryption')).toBe(
    createHmac('sha256', Buffer.from(KEY, 'hex')).update('encryption').digest('hex'),
  );

  const { iv, ciphertext } = await module.encrypt('хранилище', KEY, 'origin:login:v1');
  const sealed = Buffer.from(ciphertext, 'base64');
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(KEY, 'hex'), Buffer.from(iv, 'hex'));
  decipher.setAAD(Buffer.from('origin:login:v1')).setAuthTag(sealed.subarray(-16));
  expect(decipher.update(sealed.subarray(0, -16), undefined, 'utf8') + decipher.final('utf8')).toBe('хранилище');
  expect(await module.decrypt(ciphertext, iv, KEY, 'origin:login:v1')).toBe('хранилище');
  await expect(module.decrypt(ciphertext, iv, KEY, 'origin:other:v1')).rejects.toThrow('authentication');
});
