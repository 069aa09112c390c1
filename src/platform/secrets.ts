import * as store from 'expo-secure-store';

/** When a secret can be read. Pushes start the app on a locked phone: what they need is readable after the first unlock. */
export type SecretAccess = 'after-first-unlock' | 'when-unlocked';

/** Small secrets that stay on this device. Keys hold letters, digits, "." and "-" only. */
export type Secrets = {
  get(key: string): Promise<string | null>;
  set(key: string, value: string, access: SecretAccess): Promise<void>;
  remove(key: string): Promise<void>;
};

const classes = {
  'after-first-unlock': store.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
  'when-unlocked': store.WHEN_UNLOCKED_THIS_DEVICE_ONLY,
};

export const secrets: Secrets = {
  get: key => store.getItemAsync(key),
  set: (key, value, access) => store.setItemAsync(key, value, { keychainAccessible: classes[access] }),
  remove: key => store.deleteItemAsync(key),
};
