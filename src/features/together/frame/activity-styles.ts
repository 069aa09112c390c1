import { isOneOf } from '@/basics/record-checks';
import { deviceStylePreference, type StylePreference, useDeviceStyle } from '@/ui/theme/device-style';
import { themePreference } from '@/ui/theme/theme-preference';
import {
  type ActivityStyle,
  activityLooks,
  type ChallengeStyle,
  challengeLooks,
  type RoleStyle,
  roleLooks,
} from './looks/activity-looks';

export const roleStyles = Object.keys(roleLooks) as readonly RoleStyle[];
export const challengeStyles = Object.keys(challengeLooks) as readonly ChallengeStyle[];

type DressedActivity<Style extends ActivityStyle = ActivityStyle> = {
  name: string;
  /** Above the list of its looks. */
  heading: string;
  /** The folder with a sample of each look. */
  samples: string;
  styles: readonly Style[];
  /** What “auto” is in the dark theme of the app, and in all others. */
  auto: { dark: Style; light: Style };
  preference: StylePreference<Style | 'auto'>;
};

const preference = <Style extends ActivityStyle>(key: string, styles: readonly Style[]) =>
  deviceStylePreference<Style | 'auto'>(key, stored => (isOneOf(stored, styles) ? stored : 'auto'));

/** The activities with looks of their own. In a surprise people take roles. */
const activities = {
  surprise: {
    name: 'Сговорились',
    heading: 'Оформление «Сговорились»',
    samples: 'roles-reference',
    styles: roleStyles,
    auto: { dark: 'theatre', light: 'garden' },
    preference: preference('rivu.surprise-style.v1', roleStyles),
  } satisfies DressedActivity<RoleStyle>,
  challenge: {
    name: 'Челендж',
    heading: 'Оформление «Челендж»',
    samples: 'challenge-reference',
    styles: challengeStyles,
    auto: { dark: 'stage', light: 'route' },
    preference: preference('rivu.challenge-style.v1', challengeStyles),
  } satisfies DressedActivity<ChallengeStyle>,
};

export type ActivityService = keyof typeof activities;

export const dressedActivity = (service: ActivityService): DressedActivity => activities[service];

type StyleOf<Service extends ActivityService> = (typeof activities)[Service]['styles'][number];

/** The look that an activity has now, and what was chosen for it. */
export function useActivityAppearance<Service extends ActivityService>(service: Service) {
  const { auto, preference } = activities[service];
  const choice: StyleOf<Service> | 'auto' = useDeviceStyle(preference);
  const theme = themePreference();
  const id: StyleOf<Service> = choice === 'auto' ? (theme === 'dark' ? auto.dark : auto.light) : choice;
  return { id, choice, barStyle: activityLooks[id].barStyle };
}
