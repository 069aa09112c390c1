/** What stands before the packets. Readers compare it character for character. */
export const holdWords = { head: 'Держи · Hold ', paper: '▱', crumpled: '◈', sun: '☀' };
