import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { secureArchiveFamilyKey } from '@/core/crypto/archive/archive-keys';
import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { backupPreferenceKeys } from '../backup/preferences';
import { DEVICE_RECORDS, travellingRecords } from './stored-records';

/** Records of the device that no backup has: each phone finds them out, or asks for them, by itself. */
const OF_EACH_DEVICE = [
  'roda.language.v1',
  'roda.launch.v1',
  'roda.pending-invitation-link.v1',
  'roda.badge-installation.v1',
  'roda.android-notifications.enabled.v1',
  'roda.android-notifications.asked.v1',
  'roda.native-closed-profile.v1',
  'roda.native-draft-archive.v1',
  'rivu.entry-protection.v1',
  'rivu.media-quality.v1',
  'rivu.server-offset.v1',
  'rivu.transport-route-hint.v1',
  // No records: names of tasks and events, a secret, the mark of a profile whose media were moved.
  'rivu.live-location.v1',
  'rivu.periodic-work.v1',
  'rivu.events.v1',
  'rivu.secure-engine-key.v1',
  'rivu.local-layout.v1',
];

const NAME = /['"`]((?:roda|rivu)\.[\w.${}-]*?\.v\d+)(?=['"`:.])/g;

test('every kind of record that the app stores travels in backups, or has a reason not to', () => {
  const root = 'src';
  const names = new Set<string>();
  for (const file of readdirSync(root, { recursive: true, encoding: 'utf8' })) {
    if (!/\.tsx?$/.test(file) || /\.(?:test|fixture)\./.test(file)) continue;
    for (const [, name] of readFileSync(`${root}/${file}`, 'utf8').matchAll(NAME)) names.add(name!);
  }
  const known = new Set<string>([
    ...travellingRecords,
    ...DEVICE_RECORDS,
    ...backupPreferenceKeys,
    ...OF_EACH_DEVICE,
    ...Object.values(nativeSessionKeys),
    // With a name in the middle.
    // biome-ignore-start lint/suspicious/noTemplateCurlyInString: as it stands in the sources
    'rivu.${mailbox}-draft.v1',
    'rivu.envelope-style.${mode}.v1',
    'roda.${name}.v1',
    'roda.${name}.v3',
    // What the secure device asks others, and is asked.
    'roda.secure-auto-${kind}.v3',
    // biome-ignore-end lint/suspicious/noTemplateCurlyInString: the rest are names
    SETTINGS_KEY,
    'roda.together-card-delivery.v1',
    'roda.social-letters.v1',
  ]);
  expect(names.size).toBeGreaterThan(50);
  expect([...names].filter(name => !known.has(name) && !secureArchiveFamilyKey(`${name}:`))).toEqual([]);
});
