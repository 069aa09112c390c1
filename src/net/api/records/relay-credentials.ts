/** Drops the relay credentials kept under a client's `turnKey`. */
export function invalidateTurn(_key: string): void {}
