import { Contact, requestPermissionsAsync } from 'expo-contacts';

/** Somebody whom the user chose in the system's address book, with all their numbers as they are written there. */
export type NativeContact = { name: string; phones: readonly string[] };

export const hasAddressBook: boolean = true;

/** Asks for the permission, unless the answer is known. Gives back whether the app may look into the address book. */
export async function askForAddressBook(): Promise<boolean> {
  return (await requestPermissionsAsync()).granted;
}

/** Shows the system's list of contacts over the app. Nothing when the user closes it. The permission is asked for before. */
export async function pickNativeContact(): Promise<NativeContact | undefined> {
  const contact = await Contact.presentPicker();
  if (!contact) return undefined;
  const phones = await contact.getPhones();
  return { name: await contact.getFullName(), phones: phones.flatMap(({ number }) => number || []) };
}
