import { reloadAppAsync } from 'expo';

/** Starts the app anew, as after it was killed. `reason` is for the log. */
export const restartApp = (reason: string): Promise<void> => reloadAppAsync(reason);
