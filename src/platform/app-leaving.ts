/**
 * Calls `listener` when the app is being closed, right before it is gone: nothing that takes a moment gets done any more.
 * Gives back the function that ends it. A phone's app is ended without a word.
 */
export const watchLeaving =
  (_listener: () => void): (() => void) =>
  () => {};

/** Whether that is now. */
export const isLeaving = (): boolean => false;

/** Has the user asked before the app is closed, until the function given back is called. A phone's app can't ask. */
export const askBeforeLeaving = (): (() => void) => () => {};
