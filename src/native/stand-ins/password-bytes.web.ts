const PASSWORD_ROUNDS = 600_000;

export async function passwordBytes(password: string, salt: Uint8Array, length: number): Promise<Uint8Array> {
  const key = await crypto.subtle.importKey('raw', new TextEncoder().encode(password), 'PBKDF2', false, ['deriveBits']);
  const settings = { name: 'PBKDF2', hash: 'SHA-256', salt: new Uint8Array(salt), iterations: PASSWORD_ROUNDS };
  return new Uint8Array(await crypto.subtle.deriveBits(settings, key, length * 8));
}
