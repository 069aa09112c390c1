import { del, get, promisifyRequest, set } from 'idb-keyval';
import { createStore, openTable } from './database.web';
import { stored } from './full-disk';
import type { SecretAccess, Secrets } from './secrets';

/** A browser knows no locked phone: the access class is kept beside the secret and changes nothing. */
type Sealed = { access: SecretAccess; iv: Uint8Array<ArrayBuffer>; sealed: ArrayBuffer };

const entries = openTable('rivu-secrets', 'secrets');
const keys = createStore('rivu-secret-key', 'keys');

let sealingKey: Promise<CryptoKey> | undefined;

// The key can be used by this page but never read out of the browser.
function key(): Promise<CryptoKey> {
  sealingKey ??= loadKey();
  sealingKey.catch(() => {
    sealingKey = undefined;
  });
  return sealingKey;
}

async function loadKey(): Promise<CryptoKey> {
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
  return keys('readwrite', async store => {
    const held = await promisifyRequest<CryptoKey | undefined>(store.get('sealing'));
    if (held) return held;
    store.put(fresh, 'sealing');
    await promisifyRequest(store.transaction);
    return fresh;
  });
}

const context = (name: string) => new TextEncoder().encode(name);

export const secrets: Secrets = {
  async get(name) {
    const entry = await get<Sealed>(name, entries);
    if (!entry) return null;
    const settings = { name: 'AES-GCM', iv: entry.iv, additionalData: context(name) };
    return new TextDecoder('utf-8', { ignoreBOM: true }).decode(
      await crypto.subtle.decrypt(settings, await key(), entry.sealed),
    );
  },
  async set(name, value, access) {
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const settings = { name: 'AES-GCM', iv, additionalData: context(name) };
    const sealed = await crypto.subtle.encrypt(settings, await key(), new TextEncoder().encode(value));
    // Whoever has a secret has a profile: the browser must not clear it when the disk fills up.
    void navigator.storage.persist().catch(() => false);
    await stored(set(name, { access, iv, sealed } satisfies Sealed, entries));
  },
  remove: name => del(name, entries),
};
