import { createSingleFlight } from '@/basics/single-flight';
import { within } from '@/basics/within';
import { hex } from '@/core/crypto/codecs';
import { androidRuntime } from '@/native/android-runtime';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';

const INSTALLATION_KEY = 'roda.badge-installation.v1';
const MOST_SHOWN = 999_999;
const MOST_IDS = 1000;

const installations = createSingleFlight<string>();

/** The number on the app's icon. */
export async function setAppBadge(count: number): Promise<void> {
  await androidRuntime().setBadge?.(within(Math.floor(count), 0, MOST_SHOWN));
}

/** Withdraws the notices of messages that were read, here or on another device. */
export async function clearReadNotifications(owner: string, eventIds: readonly string[]): Promise<void> {
  for (let start = 0; start < eventIds.length; start += MOST_IDS) {
    await androidRuntime().clearReadMessages?.(owner, eventIds.slice(start, start + MOST_IDS));
  }
}

/** By what the server tells the badges of one person's devices apart. It stays as long as the app's data. */
export function badgeInstallation(): Promise<string> {
  return installations('installation', async () => {
    const stored = await keyValueStore.getItem(INSTALLATION_KEY);
    if (stored) return stored;
    const fresh = hex(randomBytes(16));
    await keyValueStore.setItem(INSTALLATION_KEY, fresh);
    return fresh;
  });
}
