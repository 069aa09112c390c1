import { createListeners } from '@/basics/listeners';

const listeners = createListeners();

/** Closes the app of a test, as far as those who watch it can tell. */
export const leave = listeners.notify;

export const watchLeaving = (listener: () => void): (() => void) => listeners.add(listener);

export const isLeaving = (): boolean => false;

export const askBeforeLeaving = (): (() => void) => () => {};
