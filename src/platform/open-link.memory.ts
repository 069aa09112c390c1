import { checkedLink } from './link-kinds';

/** The addresses that a test's app opened, the newest last; "settings" for the app's settings page. */
export const openedLinks: string[] = [];

export async function openLink(url: string): Promise<void> {
  openedLinks.push(checkedLink(url, ['http:', 'https:', 'mailto:', 'tel:', 'geo:']));
}

export const hasAppSettings: boolean = true;

export async function openAppSettings(): Promise<void> {
  openedLinks.push('settings');
}
