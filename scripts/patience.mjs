/** What a test waits for comes late on a busy machine. By themselves the libraries give up after a second. */
export const PATIENCE_MS = 180_000;
