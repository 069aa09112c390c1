import { deviceStylePreference, useDeviceStyle } from './device-style';

/** Whether a card on the home screen leads to the letters, as it is stored. */
export const socialHomePreference = deviceStylePreference('roda.social-home.v1', stored =>
  stored === 'true' ? 'true' : 'false',
);

export function useSocialHomePreference(): boolean {
  return useDeviceStyle(socialHomePreference) === 'true';
}
