/** What stands before the packets. Readers compare it character for character. */
export const rhythmWords = {
  head: '🎵 Твой ритм · Your rhythm',
  deleted: '🎵 Удалённая партия · Deleted rhythm part',
};
