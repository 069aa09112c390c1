import { createListeners } from '@/basics/listeners';
import { keyValueStore } from '@/platform/key-value-store';

const ENABLED_KEY = 'roda.android-notifications.enabled.v1';
const ASKED_KEY = 'roda.android-notifications.asked.v1';

const listeners = createListeners();
let isOn = true;

/** Whether messages are announced while the app isn't in front, as it was last read or set. */
export const androidMessagesEnabled = () => isOn;

export async function loadAndroidMessagesEnabled(): Promise<boolean> {
  return (await keyValueStore.getItem(ENABLED_KEY)) !== 'false';
}

export function keepAndroidMessagesEnabled(on: boolean): void {
  isOn = on;
}

export async function setAndroidMessagesEnabled(on: boolean): Promise<void> {
  await keyValueStore.setItem(ENABLED_KEY, String(on));
  isOn = on;
}

/** True once: the question for permission comes by itself a single time. */
export async function mayAskForNotifications(): Promise<boolean> {
  if ((await keyValueStore.getItem(ASKED_KEY)) !== null) return false;
  await keyValueStore.setItem(ASKED_KEY, 'true');
  return true;
}

/** Something has changed that decides which messages a push may announce. */
export const nativeNotificationPolicyChanged = () => listeners.notify();
export const watchNativeNotificationPolicy = listeners.add;
