import type { NativeContact } from './address-book';

/** Browsers have no address book. */
export async function pickNativeContact(): Promise<NativeContact | undefined> {
  return undefined;
}
