import { useEffect, useSyncExternalStore } from 'react';
import { isOneOf } from '@/basics/record-checks';
import { deviceStylePreference } from '@/ui/theme/device-style';
import { useThemePreference } from '@/ui/theme/theme-preference';

/** The activities with looks of their own: a surprise with its roles, and a challenge. */
export type ActivityService = keyof typeof services;

export const roleStyles = ['workshop', 'theatre', 'garden', 'print'] as const;
export const challengeStyles = ['cinema', 'route', 'contact', 'stage'] as const;

export type RoleStyle = (typeof roleStyles)[number];
export type ChallengeStyle = (typeof challengeStyles)[number];
export type ActivityStyle = RoleStyle | ChallengeStyle;

/** `light` and `dark` are the looks of “auto”, which goes with the theme of the app. */
const service = <Style extends ActivityStyle>(key: string, styles: readonly Style[], light: Style, dark: Style) => ({
  styles,
  light,
  dark,
  preference: deviceStylePreference<Style | 'auto'>(key, stored => (isOneOf(stored, styles) ? stored : 'auto')),
});

export const services = {
  surprise: service('rivu.surprise-style.v1', roleStyles, 'garden', 'theatre'),
  challenge: service('rivu.challenge-style.v1', challengeStyles, 'route', 'stage'),
};

const LIGHT_TEXT: readonly ActivityStyle[] = ['theatre', 'garden', 'cinema', 'stage'];

export type ActivityAppearance<Service extends ActivityService = ActivityService> = {
  id: (typeof services)[Service]['light'];
  choice: (typeof services)[Service]['light'] | 'auto';
  /** What the status bar needs above it. */
  barStyle: 'light-content' | 'dark-content';
};

/** The look in which an activity is drawn, and what was chosen for it. */
export function useActivityAppearance<Service extends ActivityService>(name: Service): ActivityAppearance<Service> {
  const { preference, light, dark } = services[name];
  const theme = useThemePreference();
  const choice = useSyncExternalStore(preference.watch, preference.get, preference.get);
  useEffect(() => void preference.load(), [preference]);
  const id = choice === 'auto' ? (theme === 'dark' ? dark : light) : choice;
  return { id, choice, barStyle: LIGHT_TEXT.includes(id) ? 'light-content' : 'dark-content' };
}
