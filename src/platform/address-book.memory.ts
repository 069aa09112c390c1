import type { NativeContact } from './address-book';

/** Whom a test's user chooses next. */
export const addressBook: { chosen: NativeContact | undefined } = { chosen: undefined };

export async function pickNativeContact(): Promise<NativeContact | undefined> {
  return addressBook.chosen;
}
