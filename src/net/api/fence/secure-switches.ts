/*
 * Switches of the build for the secure protocol. They stand here because the write fence is the lowest to obey them; who can
 * take one as a value does, so that tests run it both ways.
 */

/** Every chat must be secure, and no ordinary write leaves. */
export const SECURE_MESSAGING_REQUIRED: boolean = false;

/** Administrators can't prepare a broadcast. */
export const SECURE_BROADCASTS_DISABLED: boolean = true;
