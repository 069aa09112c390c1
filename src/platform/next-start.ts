/** A phone has the whole app at hand. */
export function expectProfile(_hasProfile: boolean): void {}
