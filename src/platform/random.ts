import { getRandomValues } from 'expo-crypto';

/** Bytes of the device's secure random source. */
export type RandomSource = (count: number) => Uint8Array;

export const randomBytes: RandomSource = count => getRandomValues(new Uint8Array(count));
