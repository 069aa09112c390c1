import { createListeners } from '@/basics/listeners';
import { t } from '@/core/i18n/language';
import { deviceAuthentication } from '@/platform/device-authentication';
import { notices } from '@/platform/notices';
import { secrets } from '@/platform/secrets';

const KEY = 'rivu.entry-protection.v1';
/** The device itself asks nobody for anything. */
export const NO_DEVICE_LOCK = 'Сначала настройте код устройства или биометрию в системных настройках.';

const listeners = createListeners();
let isOn = false;
let changes = 0;

/** Whether the app locks itself, as it was last read or set. */
export function entryProtectionEnabled(): boolean {
  return isOn;
}

/** Calls `listener` after every reading and change, also when the switch stayed as it was. */
export function watchEntryProtection(listener: () => void): () => void {
  return listeners.add(listener);
}

export async function loadEntryProtection(): Promise<boolean> {
  const before = changes;
  const stored = await secrets.get(KEY);
  // A change made meanwhile is newer than what was read.
  if (changes === before) {
    isOn = stored === 'enabled';
    listeners.notify();
  }
  return isOn;
}

/** Both directions ask the person first; false when they don't pass, and then nothing changes. */
export async function setEntryProtection(on: boolean): Promise<boolean> {
  if (on && !(await deviceAuthentication.isEnrolled())) {
    throw new Error(t(NO_DEVICE_LOCK));
  }
  if (!(await authenticateEntry())) return false;
  // A push on a locked phone asks whether its notice may show the message.
  await secrets.set(KEY, on ? 'enabled' : 'disabled', 'after-first-unlock');
  changes++;
  isOn = on;
  listeners.notify();
  if (on) await withdrawNotices().catch(() => {});
  return true;
}

/** Those from before the lock tell what was written. */
async function withdrawNotices(): Promise<void> {
  await notices.withdraw((await notices.shown()).map(({ id }) => id));
}

export function authenticateEntry(): Promise<boolean> {
  return deviceAuthentication.ask({ title: t('Открыть Rivu'), cancel: t('Отмена'), code: t('Код устройства') });
}
