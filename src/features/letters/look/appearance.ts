/*
 * Keeps one stored choice of style per mode and turns it into the look to draw. The generic `Mode`
 * carries through, so a caller that asks for joint letters gets only joint styles as its type.
 */
import { useColorScheme } from 'react-native';
import { isOneOf } from '@/basics/record-checks';
import { deviceStylePreference, type StylePreference, useDeviceStyle } from '@/ui/theme/device-style';
import { type EnvelopeMode, envelopeLooks, envelopeStyles } from '../looks/look-list';

export type StyleOf<Mode extends EnvelopeMode> = (typeof envelopeStyles)[Mode][number];

const preference = <Mode extends EnvelopeMode>(mode: Mode) =>
  deviceStylePreference<StyleOf<Mode> | 'system'>(`rivu.envelope-style.${mode}.v1`, stored =>
    isOneOf<StyleOf<Mode>>(stored, envelopeStyles[mode]) ? stored : 'system',
  );

export const envelopePreferences: { readonly [Mode in EnvelopeMode]: StylePreference<StyleOf<Mode> | 'system'> } = {
  support: preference('support'),
  together: preference('together'),
};

/** How the letters of a mode look now, and what was chosen for them. */
export function useEnvelopeAppearance<Mode extends EnvelopeMode>(mode: Mode) {
  const choice: StyleOf<Mode> | 'system' = useDeviceStyle(envelopePreferences[mode]);
  const isDark = useColorScheme() === 'dark';
  const styles: readonly StyleOf<Mode>[] = envelopeStyles[mode];
  // 'system' takes the last style on a dark device and the first otherwise; a chosen style ignores
  // the device. The lists must not be empty, as `!` asserts.
  const id = choice === 'system' ? styles.at(isDark ? -1 : 0)! : choice;
  return { id, choice, ...envelopeLooks[id] };
}
