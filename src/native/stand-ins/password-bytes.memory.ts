import { passwordBytes as derive } from './password-bytes.web';

const known = new Map<string, Promise<Uint8Array>>();

/** Each answer takes a quarter of a second of a processor, and a test asks for the same one again and again. */
export async function passwordBytes(password: string, salt: Uint8Array, length: number): Promise<Uint8Array> {
  const question = JSON.stringify([password, [...salt], length]);
  if (!known.has(question)) known.set(question, derive(password, salt, length));
  return (await known.get(question)!).slice();
}
