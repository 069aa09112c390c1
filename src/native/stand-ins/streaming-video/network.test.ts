import { afterEach, expect, test, vi } from 'vitest';
import { uploadBatch } from './network';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a batch that is too much for a slow network has more time when it comes again', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async (_url: string, { signal }: RequestInit) => {
    await new Promise(resolve => setTimeout(resolve, 200_000));
    if (signal?.aborted) throw new Error('Aborted');
    return new Response('{"ok":true}');
  });
  const segment = { index: 0, nonce: new Uint8Array(24), ciphertext: new Uint8Array(20) };
  const upload = async () => {
    const reply = uploadBatch('1', 'http://localhost/', {}, '1f'.repeat(16), async () => [segment]);
    reply.catch(() => {});
    await vi.advanceTimersByTimeAsync(200_000);
    return reply;
  };
  await expect(upload()).rejects.toThrow('RIVU_APP_MEDIA_V2_UPLOAD_V1:timeout');
  expect(await upload()).toBe('{"ok":true}');
});
