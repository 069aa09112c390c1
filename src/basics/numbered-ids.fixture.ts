/** An identifier of a message, a group or a device for tests: another number, another one. */
export const idOf = (number: number): string => number.toString(16).padStart(32, '0');

/** The same for public keys and digests. */
export const keyOf = (number: number): string => number.toString(16).padStart(64, '0');
