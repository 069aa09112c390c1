import type { AccountSettings } from '@/core/formats/account-settings';
import { createLiveRecord } from '../live-record';
import { loadSettings } from './settings';

/** The own name and what else the user set for the profile, for all who show it; null before there is a name. */
export const ownSettings = createLiveRecord<AccountSettings | null>(async known => {
  const settings = await loadSettings();
  return JSON.stringify(settings) === JSON.stringify(known) ? known! : settings;
});
