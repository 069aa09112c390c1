import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { createHybridObject } from '../../e2e/phone/system/nitro';
import { secretBox as inScript } from './secret-box.web';

const native = vi.hoisted(() => ({ create: (_name: string): object => ({}) }));
vi.mock('react-native-nitro-modules', () => ({
  NitroModules: { createHybridObject: (name: string) => native.create(name) },
}));

const counted = (from: number, length: number) => Uint8Array.from({ length }, (_, index) => (from + index) % 251);
const [key, nonce, photo] = [counted(0, 32), counted(100, 24), counted(0, 5000)];

async function phone(): Promise<typeof inScript> {
  vi.resetModules();
  const { secretBox }: typeof import('./secret-box') = await import(`${import.meta.dirname}/secret-box.ts`);
  return secretBox as typeof inScript;
}

test('a phone seals as libsodium does, with and without it, and opens nothing that has changed', async () => {
  const withSodium = vi.fn(createHybridObject);
  const withoutSodium = () => ({
    createCipher: () => ({
      update() {
        throw new Error('XSalsa20Poly1305Cipher: libsodium must be enabled (BLSALLOC_SODIUM)');
      },
    }),
  });
  for (native.create of [withSodium, withoutSodium]) {
    const secretBox = await phone();
    const sealed = secretBox(key, nonce).encrypt(photo);
    // What `crypto_secretbox_easy` of libsodium gives.
    expect(createHash('sha256').update(sealed).digest('hex')).toBe(
      'b39349046d6b76d0620532d2ef298ee297a86211da0fe6e053be6df828e423f6',
    );
    for (const clear of [photo, counted(5, 1024), counted(5, 1008), counted(5, 0)]) {
      const box = inScript(key, nonce).encrypt(clear);
      expect(secretBox(key, nonce).encrypt(clear)).toEqual(box);
      expect(secretBox(key, nonce).decrypt(box)).toEqual(clear);
      box[box.length - 1]! ^= 1;
      expect(() => secretBox(key, nonce).decrypt(box)).toThrow();
    }
  }
  expect(withSodium).toHaveBeenCalledWith('CipherFactory');
});
