import { createSingleFlight } from '@/basics/single-flight';
import { hex } from '@/core/crypto/codecs';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';

const INSTALLATION_KEY = 'roda.badge-installation.v1';

const installations = createSingleFlight<string>();

/**
 * By what the server tells one person's devices apart, each of which has its own badge and gets every message. It stays as long
 * as the app's data.
 */
export function badgeInstallation(): Promise<string> {
  return installations('installation', async () => {
    const stored = await keyValueStore.getItem(INSTALLATION_KEY);
    if (stored) return stored;
    const fresh = hex(randomBytes(16));
    await keyValueStore.setItem(INSTALLATION_KEY, fresh);
    return fresh;
  });
}
