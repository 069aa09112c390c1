/** Kept free for pictures that take more than their share: as much as a film takes in so many seconds. */
export const SPARE_SECONDS = 16;

/**
 * Decides which pictures of a film are encoded. Of some an encoder makes many times the bytes that it was asked for, and a film that
 * outgrows its room can't be sent: the more of the spare room is used up, the fewer pictures it shows.
 */
export function createPicturePace(room: number, seconds: number, bytesPerSecond: number) {
  let due = 0;
  return {
    take(bytes: number): void {
      room -= bytes;
    },
    isNext(timestamp: number): boolean {
      const spareSeconds = room / bytesPerSecond - (seconds - timestamp);
      due += Math.min(1, spareSeconds / SPARE_SECONDS);
      if (due < 1) return false;
      due--;
      return true;
    },
  };
}
