/**
 * Waits for a write to a browser's storage. When that is full the browser says so in the name of its failure alone: here
 * it gets the words of a phone's file system, by which people are told what to do.
 */
export async function stored<Result>(write: Promise<Result>): Promise<Result> {
  try {
    return await write;
  } catch (error) {
    throw isFullDisk(error) ? new Error('No space left on device') : error;
  }
}

export function isFullDisk(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // Chromium breaks a write off when the room ends in the middle of it. By its name somebody would have cancelled it.
  return error.name === 'QuotaExceededError' || (error.name === 'AbortError' && error.message.includes('data pipe'));
}
