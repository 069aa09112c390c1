import { within } from '@/basics/within';
import { androidRuntime } from '@/native/android-runtime';

const MOST_SHOWN = 999_999;
const MOST_IDS = 1000;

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
