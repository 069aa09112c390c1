import { bytesToHex } from '@noble/ciphers/utils.js';
import { promisifyRequest } from 'idb-keyval';
import { createStore } from '../database.web';

/** What a browser has for the app while no page of it may be open: it waits in the browser's storage until one takes it. */
export type Arrivals = {
  /** The data of a notice that was clicked. */
  tap: { id: string; data: { [name: string]: string } };
  share: { texts: string[]; files: File[] };
};
export type ArrivalKind = keyof Arrivals;

// A share that nobody ever takes must not fill the disk.
const MOST_WAITING = 32;

const waiting = createStore('rivu-arrivals', 'arrivals');

/** All keys of a kind: they begin with it, and the time orders them. */
const keysOf = (kind: ArrivalKind) => IDBKeyRange.bound([kind], [kind, []]);

export async function keepArrival<Kind extends ArrivalKind>(kind: Kind, arrival: Arrivals[Kind]): Promise<void> {
  await waiting('readwrite', async store => {
    const keys = await promisifyRequest(store.getAllKeys(keysOf(kind)));
    for (const key of keys.slice(0, Math.max(0, keys.length + 1 - MOST_WAITING))) store.delete(key);
    store.put(arrival, [kind, Date.now(), crypto.getRandomValues(new Uint8Array(16))]);
    await promisifyRequest(store.transaction);
  });
}

export type WaitingArrival<Kind extends ArrivalKind> = { id: string; key: IDBValidKey; arrival: Arrivals[Kind] };

/** The oldest one, which goes on waiting until it is dropped. */
export function firstArrival<Kind extends ArrivalKind>(kind: Kind): Promise<WaitingArrival<Kind> | null> {
  return waiting('readonly', async store => {
    const cursor = await promisifyRequest(store.openCursor(keysOf(kind)));
    if (!cursor) return null;
    const [, , random] = cursor.key as [string, number, ArrayBuffer];
    const id = bytesToHex(new Uint8Array(random));
    return { id, key: cursor.key, arrival: cursor.value };
  });
}

export async function dropArrival({ key }: Pick<WaitingArrival<ArrivalKind>, 'key'>): Promise<void> {
  await waiting('readwrite', store => promisifyRequest(store.delete(key)));
}

/** Takes the oldest one: nobody else gets it. */
export function takeArrival<Kind extends ArrivalKind>(kind: Kind): Promise<Arrivals[Kind] | null> {
  return waiting('readwrite', async store => {
    const cursor = await promisifyRequest(store.openCursor(keysOf(kind)));
    if (!cursor) return null;
    const arrival: Arrivals[Kind] = cursor.value;
    cursor.delete();
    await promisifyRequest(store.transaction);
    return arrival;
  });
}
