/*
 * Turns what a server reports about an account's apps into lines of text, taking the input as
 * unknown and skipping each sighting that fails a check.
 */
import { isIntegerWithin, isRecord, isTime } from '@/basics/record-checks';
import { dateAndTime } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';

/**
 * A Map, so that a client called 'constructor' finds nothing inherited.
 */
const PLATFORMS = new Map<unknown, string>([
  ['ios', 'iPhone'],
  ['android', 'Android'],
  ['web', 'Web'],
]);

/** With which apps an account was seen last, a line for each. */
export function appVersionLines(sightings: unknown): string[] {
  const lines = (Array.isArray(sightings) ? sightings : []).flatMap((sighting: unknown) => {
    if (!isRecord(sighting)) return [];
    const { client, version, build, seen } = sighting;
    const platform = PLATFORMS.get(client);
    // Up to nine digits without a leading zero: 'v12' with 345 or '345' passes, '12' or build '0'
    // doesn't.
    const isSound = /^v[1-9]\d{0,8}$/.test(String(version)) && /^[1-9]\d{0,8}$/.test(String(build));
    if (!platform || !isSound || !isTime(seen) || !isIntegerWithin(seen, 1)) return [];
    return [`${platform} · ${String(version).toUpperCase()} (${build}) · ${dateAndTime(seen)}`];
  });
  return lines.length > 0 ? lines : [t('Версия пока неизвестна')];
}
