import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  hkdfSync,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto';
import { closeSync, fsyncSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs';
import { join } from 'node:path';

/**
 * What the server can work out again instead of storing it: codes and one-time tokens are derived from their ids.
 * The key lies beside the database, so a copy of the database alone gives none of them away.
 */
export type Secret = {
  /** 64 hex characters that only this server can tell, always the same for the same purpose and text. */
  derive(purpose: string, text: string): string;
  seal(text: string): string;
  /** Nothing when the text was sealed with a key that is gone. */
  unseal(sealed: string): string | undefined;
};

export function loadSecret(folder: string): Secret {
  const key = readKeyFile(join(folder, 'server.key'));
  const sealingKey = Buffer.from(hkdfSync('sha256', key, '', 'sealing', 32));
  return {
    derive: (purpose, text) => createHmac('sha256', key).update(`${purpose}\n${text}`).digest('hex'),
    seal(text) {
      const iv = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', sealingKey, iv);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64');
    },
    unseal(sealed) {
      const bytes = Buffer.from(sealed, 'base64');
      try {
        const decipher = createDecipheriv('aes-256-gcm', sealingKey, bytes.subarray(0, 12));
        decipher.setAuthTag(bytes.subarray(12, 28));
        return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8');
      } catch {
        return undefined;
      }
    },
  };
}

function readKeyFile(path: string): Buffer {
  try {
    const key = readFileSync(path);
    if (key.length === 32) return key;
    throw new Error(`${path} is damaged: it must hold 32 bytes.`);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const key = randomBytes(32);
  const file = openSync(`${path}.new`, 'w', 0o600);
  writeSync(file, key);
  fsyncSync(file);
  closeSync(file);
  renameSync(`${path}.new`, path);
  return key;
}

export function digest(...parts: (string | Uint8Array)[]): string {
  const hash = createHash('sha256');
  for (const part of parts) hash.update(part);
  return hash.digest('hex');
}

/** Compares without telling by its time how much was right. */
export function isSame(one: string, other: string): boolean {
  return timingSafeEqual(Buffer.from(digest(one)), Buffer.from(digest(other)));
}

export const randomHex = (length: number): string => randomBytes(length / 2).toString('hex');
