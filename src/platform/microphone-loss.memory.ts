import { createListeners } from '@/basics/listeners';

/** `notify` takes the microphone away from a test's recording. */
export const microphoneLoss = createListeners();

export const watchMicrophoneLoss = (listener: () => void): (() => void) => microphoneLoss.add(listener);
