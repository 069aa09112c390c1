import type { NativeContact } from './address-book';

/** Whom a test's user chooses next, and whether the app may see it. */
export const addressBook: { chosen: NativeContact | undefined; isAllowed: boolean } = {
  chosen: undefined,
  isAllowed: true,
};

export const hasAddressBook: boolean = true;
export const askForAddressBook = async (): Promise<boolean> => addressBook.isAllowed;

export async function pickNativeContact(): Promise<NativeContact | undefined> {
  return addressBook.chosen;
}
