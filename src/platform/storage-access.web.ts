import { isFromHomeIcon } from './apple-phone.web';
import { keyValueStore } from './key-value-store';

export async function canKeepProfile(): Promise<boolean> {
  try {
    await Promise.all([navigator.storage.getDirectory(), keyValueStore.getItem('')]);
    return true;
  } catch {
    return false;
  }
}

export const isLostWhenIdle = async (): Promise<boolean> =>
  isFromHomeIcon() === false && !(await navigator.storage.persisted());
