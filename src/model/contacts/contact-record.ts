import { localDateValue } from '@/basics/local-date';
import { isHex, isIntegerWithin, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { validatePublicKey } from '@/core/crypto/identity';
import { type ConnectionMode, isMode } from '@/core/formats/connection-mode';
import { isContactPhoto } from '@/core/formats/profile-fields';
import { dateWriter } from '@/core/i18n/date-writer';

/** What the user types about a contact. */
export const TYPED_DETAILS = ['name', 'note', 'phone', 'birthday'] as const;

/** When they last did, which decides where two of their phones differ. */
export type TypingTimes = { [detail in (typeof TYPED_DETAILS)[number] as `${detail}At`]?: number };

/**
 * One person in the contact list. What the peer publishes stands beside what is shown: the user may have chosen a name or
 * a picture of their own. Members that are unknown here stay.
 */
export type Contact = TypingTimes & {
  publicKey: string;
  name: string;
  mode: ConnectionMode;
  /** A picture's data URL, or the empty text for none. */
  photo?: string;
  photoIsCustom?: boolean;
  nameIsCustom?: boolean;
  profileName?: string;
  /** The published profile that `profileName` comes from. */
  profileRevision?: number;
  profilePhoto?: string;
  profilePhotoRevision?: number;
  /** The pairing that this entry belongs to: another one, and the entry is hidden until it is purged. */
  pairEpoch?: string;
  accountId?: string;
  service?: 'support';
  favorite?: boolean;
  favoriteOrder?: number;
  listOrder?: number;
  /** Absent: as set for the whole app. */
  notificationSound?: boolean;
  note?: string;
  phone?: string;
  /** Year, month and day, or the empty text. */
  birthday?: string;
  /** A test contact, by its place among the twelve. */
  testSlot?: number;
};

/** Neither support nor a test contact. */
export const isPerson = ({ service, testSlot }: Pick<Contact, 'service' | 'testSlot'>): boolean =>
  !service && testSlot === undefined;

export const INVALID_CONTACT = 'Неверные данные контакта.';
export const TEST_CONTACTS = 12;

const NAME_LIMIT = 40;

const isFlag = (value: unknown) => typeof value === 'boolean';
const isCount = (value: unknown) => isIntegerWithin(value, 0);
const isShortText = (value: unknown) => isTextWithin(value, 0, 80);

const DETAILS: readonly (readonly [keyof Contact, (value: unknown) => boolean])[] = [
  ['photo', isContactPhoto],
  ['photoIsCustom', isFlag],
  ['nameIsCustom', isFlag],
  ['profileName', isShortText],
  ['profileRevision', isCount],
  ['profilePhoto', isContactPhoto],
  ['profilePhotoRevision', isCount],
  ['pairEpoch', value => isHex(value, 32)],
  ['accountId', value => isHex(value, 32)],
  ['service', value => value === 'support'],
  ['favorite', isFlag],
  ['favoriteOrder', isCount],
  ['listOrder', isCount],
  ['notificationSound', isFlag],
  ['note', isShortText],
  ['phone', validContactPhone],
  // A birthday that was today when it was stored may lie ahead of a clock that went back: that must not lock the list.
  ['birthday', value => value === '' || isDate(value)],
  ['testSlot', value => isIntegerWithin(value, 0, TEST_CONTACTS - 1)],
  ...TYPED_DETAILS.map(detail => [`${detail}At`, isCount] as const),
];

export function isContactName(value: unknown): value is string {
  return isTextWithin(value, 1, NAME_LIMIT) && value.trim() !== '';
}

export function hasValidDetails(contact: UnknownRecord): boolean {
  return DETAILS.every(([member, isValid]) => contact[member] === undefined || isValid(contact[member]));
}

/** The contacts of an opened list, as copies with the current mode. One bad entry fails them all. */
export function checkContacts(value: unknown): Contact[] {
  if (!Array.isArray(value) || !value.every(isContact)) {
    throw new Error('Не удалось прочитать контакты. Они не были изменены.');
  }
  if (!value.every(hasValidDetails)) {
    throw new Error('Не удалось прочитать оформление контактов. Данные сохранены.');
  }
  return value.map(contact => ({ ...contact, mode: 'vps-relay' }));
}

function isContact(value: unknown): value is Contact {
  return (
    isRecord(value) &&
    isContactName(value.name) &&
    isMode(value.mode) &&
    validatePublicKey(value.publicKey as string) === value.publicKey
  );
}

export function validContactPhone(value: unknown): boolean {
  return value === '' || (isTextWithin(value, 1, 40) && /^[+0-9 ()-]+$/.test(value) && /[0-9]/.test(value));
}

/** The empty text, or a day from 1900 to today by the device's calendar. */
export function validBirthday(value: unknown): boolean {
  return value === '' || (isDate(value) && value <= localDateValue(new Date()));
}

const birthdayText = dateWriter({ day: 'numeric', month: 'long', year: 'numeric', timeZone: 'UTC' });

/** The birthday in the language of the interface; the empty text when there is none. */
export function formatBirthday(value: string): string {
  return value === '' || !validBirthday(value) ? '' : birthdayText(Date.parse(`${value}T00:00:00Z`));
}

function isDate(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value) || value < '1900') return false;
  const time = Date.parse(`${value}T00:00:00Z`);
  // Engines differ in what they make of 30 February: a day that exists comes back as it was written.
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value);
}
