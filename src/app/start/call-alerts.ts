/*
 * Hands the call host the alert preferences, the ringtone and the look of the app, as functions it
 * can call without importing the UI itself.
 */
import type { CallAlerts } from '@/calls/state/system-call-host';
import { uprightWidth } from '@/platform/window-size';
import { androidUiScale } from '@/ui/kit/text/ui-scale';
import { alertPreferences, loadAlertPreferences } from '@/ui/sounds/alert-preferences';
import { prepareAndroidRingtone } from '@/ui/sounds/ringing';
import { themePreference } from '@/ui/theme/theme-preference';
import { palette } from '@/ui/theme/themes';

export const callAlerts: CallAlerts = {
  current: alertPreferences,
  load: loadAlertPreferences,
  ringtone: prepareAndroidRingtone,
  // Worked out on each call, so it follows the present theme and window width.
  look: () => ({ colors: palette(themePreference()), scale: androidUiScale('android', uprightWidth()) }),
};
