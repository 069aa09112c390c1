import { checkedLink } from './link-kinds';

export async function openLink(url: string): Promise<void> {
  const link = document.createElement('a');
  // Desktop systems know no app for places.
  link.href = checkedLink(url, ['http:', 'https:', 'mailto:', 'tel:']);
  link.target = '_blank';
  link.rel = 'noopener noreferrer';
  link.click();
}

export async function openAppSettings(): Promise<void> {
  throw new Error('A browser has no settings page of this app');
}
