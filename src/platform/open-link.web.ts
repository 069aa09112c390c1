import { callApp } from './app-leaving.web';
import { checkedLink } from './link-kinds';

export async function openLink(url: string): Promise<void> {
  // Desktop systems know no app for places.
  const address = checkedLink(url, ['http:', 'https:', 'mailto:', 'tel:']);
  if (!address.startsWith('http')) {
    callApp(address);
    return;
  }
  // With "noopener" a blocked window couldn't be told from an open one.
  const page = window.open(address, '_blank');
  if (!page) throw new Error('Не удалось открыть ссылку.');
  page.opener = null;
}

export const hasAppSettings: boolean = false;

export async function openAppSettings(): Promise<void> {
  throw new Error('A browser has no settings page of this app');
}
