import { dateWriter } from '@/core/i18n/date-writer';
import { locale } from '@/core/i18n/language';

export const formatAdminTime = dateWriter({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });

const UNITS = [
  [1e9, 'GB'],
  [1e6, 'MB'],
  [1e3, 'KB'],
] as const;

/** Never in single bytes: few of them are a part of a kilobyte. */
export function formatAdminBytes(count: number): string {
  const [size, unit] = UNITS.find(([size]) => count >= size) ?? UNITS[2];
  return `${formatNumber(count / size)} ${unit}`;
}

/** With one decimal at most. */
export function formatNumber(value: number): string {
  return new Intl.NumberFormat(locale(), { maximumFractionDigits: 1 }).format(value);
}
