import { createContext } from 'react';

/** Whether somebody is on the phone: until they hang up, nobody signs in or out. The app's calls provide it. */
export const CallInProgress = createContext(false);
