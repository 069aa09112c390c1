import { Linking } from 'react-native';
import { checkedLink } from './link-kinds';

/** Opens a web page, a letter, a call or a place in the app for it. Fails for any other kind of address and when no app takes it. */
export async function openLink(url: string): Promise<void> {
  await Linking.openURL(checkedLink(url, ['http:', 'https:', 'mailto:', 'tel:', 'geo:']));
}

/** Whether the system's settings have a page for this app. */
export const hasAppSettings: boolean = true;

/** Opens it. */
export function openAppSettings(): Promise<void> {
  return Linking.openSettings();
}
