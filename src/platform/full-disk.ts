/**
 * Waits for a write to a browser's storage. When that is full the browser says so in the name of its failure alone: here
 * it gets the words of a phone's file system, by which people are told what to do.
 */
export async function stored<Result>(write: Promise<Result>): Promise<Result> {
  try {
    return await write;
  } catch (error) {
    if (error instanceof Error && error.name === 'QuotaExceededError') throw new Error('No space left on device');
    throw error;
  }
}
