import type { NativeContact } from './address-book';

/** Browsers have none, so nobody is asked. */
export const hasAddressBook: boolean = false;
export const askForAddressBook = async (): Promise<boolean> => false;
export const pickNativeContact = async (): Promise<NativeContact | undefined> => undefined;
