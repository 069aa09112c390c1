import { parseJsonRecord } from '@/basics/json';
import { createListeners } from '@/basics/listeners';
import type { UnknownRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { createSingleFlight } from '@/basics/single-flight';
import { keyValueStore } from '@/platform/key-value-store';
import {
  isToneOf,
  type MessageToneId,
  messageToneNames,
  type RingtoneId,
  ringtoneNames,
  selectedNativeRingtones,
} from './tones';

/** The sound choices of this device, for all its profiles, as plain JSON. */
export type AlertPreferences = {
  /** The version of the defaults that the record was written with. */
  defaultsVersion: number;
  /** Every sound that the app makes by itself; not a call's voice, nor a recording that the user plays. */
  sound: boolean;
  vibration: boolean;
  incomingCalls: boolean;
  /** Both message switches always stand alike. */
  incomingMessages: boolean;
  outgoingMessages: boolean;
  /** Clicks of buttons. */
  system: boolean;
  ringtone: RingtoneId;
  message: MessageToneId;
};

export type SoundCategory = 'incomingCalls' | 'incomingMessages' | 'outgoingMessages' | 'system';

/** A contact's own switch: it decides instead of the category where it is on or off. */
export type ContactSound = boolean | undefined;

const STORAGE_KEY = 'roda.alert-preferences.v1';
const DEFAULTS_VERSION = 3;

const listeners = createListeners();
const reads = createSingleFlight<AlertPreferences>();
const saves = createSerialQueue();
let current = normalizeAlertPreferences();
let isLoaded = false;

/** The defaults until the stored record has been read. */
export function alertPreferences(): AlertPreferences {
  return current;
}

export function alertsLoaded(): boolean {
  return isLoaded;
}

/** Calls `listener` after the load that succeeds and after each save. Gives back the function that ends it. */
export function watchAlertPreferences(listener: () => void): () => void {
  return listeners.add(listener);
}

/** Reads storage once. After a failure the next caller tries again. */
export function loadAlertPreferences(): Promise<AlertPreferences> {
  return isLoaded ? Promise.resolve(current) : reads('', readPreferences);
}

async function readPreferences(): Promise<AlertPreferences> {
  const text = await keyValueStore.getItem(STORAGE_KEY);
  if (text !== null) {
    const stored = parseJsonRecord(text);
    if (!stored) {
      await forgetUnusable(text);
      throw new Error('invalid-alert-preferences');
    }
    current = normalizeNativeAlertPreferences(stored);
  }
  isLoaded = true;
  listeners.notify();
  return current;
}

// Left in place it would keep calls silent and saves failing for good. Without it the next load gives the defaults.
async function forgetUnusable(text: string): Promise<void> {
  if ((await keyValueStore.getItem(STORAGE_KEY)) === text) await keyValueStore.removeItem(STORAGE_KEY);
}

/** Fails when loading or storing fails, and then nothing changes. */
export function saveAlertPreferences(change: Partial<AlertPreferences>): Promise<void> {
  return saves.run('', async () => {
    const next = updateAlertPreferences(await loadAlertPreferences(), change);
    await keyValueStore.setItem(STORAGE_KEY, JSON.stringify(next));
    current = next;
    listeners.notify();
  });
}

/** A complete record from whatever an older version stored. */
export function normalizeAlertPreferences(stored: UnknownRecord = {}): AlertPreferences {
  const messages = stored.incomingMessages !== false && stored.outgoingMessages !== false;
  return {
    defaultsVersion: DEFAULTS_VERSION,
    sound: stored.sound !== false,
    vibration: stored.vibration !== false,
    incomingCalls: stored.incomingCalls !== false,
    incomingMessages: messages,
    outgoingMessages: messages,
    system: stored.system === true,
    ringtone: isToneOf(ringtoneNames, stored.ringtone) ? stored.ringtone : 'neutral-call',
    message: isToneOf(messageToneNames, stored.message) && !isFormerDefault(stored) ? stored.message : 'drop',
  };
}

// "standard" was the default before version 2: only later records hold it because somebody chose it.
function isFormerDefault({ message, defaultsVersion }: UnknownRecord): boolean {
  return message === 'standard' && !(Number(defaultsVersion ?? 0) >= 2);
}

/** The same, with the ringtones that only the phone's app offers. */
export function normalizeNativeAlertPreferences(stored: UnknownRecord = {}): AlertPreferences {
  const preferences = normalizeAlertPreferences(stored);
  return isToneOf(selectedNativeRingtones, stored.ringtone)
    ? { ...preferences, ringtone: stored.ringtone }
    : preferences;
}

/** Either message switch in `change` sets both. */
export function updateAlertPreferences(held: AlertPreferences, change: Partial<AlertPreferences>): AlertPreferences {
  const messages =
    change.incomingMessages ?? change.outgoingMessages ?? (held.incomingMessages && held.outgoingMessages);
  return { ...held, ...change, incomingMessages: messages, outgoingMessages: messages };
}

/** Whether such sounds are wanted, whatever the master switch says: vibration goes by this alone. */
export function categoryEnabled(
  preferences: AlertPreferences,
  category: SoundCategory,
  contact?: ContactSound,
): boolean {
  const isPersonal = category === 'incomingCalls' || category === 'incomingMessages';
  return (isPersonal ? contact : undefined) ?? preferences[category];
}

export function soundAllowed(preferences: AlertPreferences, category: SoundCategory, contact?: ContactSound): boolean {
  return preferences.sound && categoryEnabled(preferences, category, contact);
}
