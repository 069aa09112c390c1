import { isOneOf } from '@/basics/record-checks';
import { deviceStylePreference, useDeviceStyle } from '@/ui/theme/device-style';
import { themePreference } from '@/ui/theme/theme-preference';
import { type PhotoPointStyle, photoPointLooks } from '../looks/look-list';
import type { PhotoPointLook } from '../looks/photo-point-look';

export const photoPointStyles = Object.keys(photoPointLooks) as readonly PhotoPointStyle[];

export const photoPointPreference = deviceStylePreference<PhotoPointStyle | 'auto'>(
  'rivu.photo-point-style.v1',
  stored => (isOneOf(stored, photoPointStyles) ? stored : 'auto'),
);

/** The look in which people ask about photos, and what was chosen for it: “auto” goes with the theme of the app. */
export function usePhotoPointAppearance(): { choice: PhotoPointStyle | 'auto'; id: PhotoPointStyle } {
  const choice = useDeviceStyle(photoPointPreference);
  const theme = themePreference();
  if (choice !== 'auto') return { choice, id: choice };
  return { choice, id: theme === 'dark' ? 'lightbox' : theme === 'lilac' ? 'tracing' : 'workshop' };
}

/** How questions about photos look now. Screens ask what it has, and not which one it is: its `id` names its pictures. */
export function usePhotoPointLook(): PhotoPointLook & { id: PhotoPointStyle } {
  const { id } = usePhotoPointAppearance();
  return { ...photoPointLooks[id], id };
}
