import type { SecretAccess, Secrets } from './secrets';

/** Secrets for tests, with the access class of each, and `beforeWrite` as in the key-value store. */
export function createMemorySecrets(
  entries: Map<string, { value: string; access: SecretAccess }> = new Map(),
): Secrets & { entries: typeof entries; beforeWrite?: (key: string, value: string | null) => void } {
  const secrets: ReturnType<typeof createMemorySecrets> = {
    entries,
    get: async key => entries.get(key)?.value ?? null,
    set: async (key, value, access) => {
      secrets.beforeWrite?.(key, value);
      entries.set(key, { value, access });
    },
    remove: async key => {
      secrets.beforeWrite?.(key, null);
      entries.delete(key);
    },
  };
  return secrets;
}

export const secrets = createMemorySecrets();
