type Bytes = Uint8Array<ArrayBuffer>;

/** The browser's own: in script, the tables of the cipher alone take a good part of the app's start. */
export async function sealForAccount(clear: Bytes, key: Bytes, iv: Bytes, context: Bytes): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.encrypt(settings(iv, context), await imported(key, 'encrypt'), clear));
}

export async function openForAccount(sealed: Bytes, key: Bytes, iv: Bytes, context: Bytes): Promise<Uint8Array> {
  return new Uint8Array(await crypto.subtle.decrypt(settings(iv, context), await imported(key, 'decrypt'), sealed));
}

const imported = (key: Bytes, use: KeyUsage) => crypto.subtle.importKey('raw', key, 'AES-GCM', false, [use]);

const settings = (iv: Bytes, additionalData: Bytes) => ({ name: 'AES-GCM', iv, additionalData });
