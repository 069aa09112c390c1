import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { randomBytes } from '@/platform/random';
import { backupCrypto } from './backup-crypto';
import { hexOf } from './full-profile.fixture';
import { MediaChecks } from './media-checks';
import { MessageMedia } from './message-media';

test.each([':part:07', ':part:1000', ':part', ':streamed-video'])(
  'a recording under the key of a file, “%s”, is no part of a backup',
  async end => {
    const identity = makeIdentity(randomBytes);
    const checks = new MediaChecks(identity, new MessageMedia(identity), backupCrypto);
    const key = `file:${identity.publicKey}:${hexOf(1)}:me:${hexOf(2, 32)}${end}`;
    const recording = { mime: 'audio/webm', duration: 900, bytes: 3, base64: 'AAAA' };
    await expect(checks.take(key, '', async () => recording)).rejects.toThrow('повреждён или неполон');
  },
);
