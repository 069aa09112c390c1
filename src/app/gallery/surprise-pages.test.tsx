import { cleanup, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { dressedActivity } from '@/features/together/frame/activity-styles';
import { entry } from './entries/surprise-pages';

/** What people can't do without. */
const needed = [
  'together-recipient-group:1',
  'roles-choose-people',
  'together-recipient-personal:1',
  'roles-next',
  'roles-new-event',
  'experiment-delete-confirm-accept',
  'experiment-title',
  'experiment-item-0',
  'experiment-create',
  'roles-apply-example',
  'experiment-claim-2',
  'roles-add-task',
  'experiment-close',
  'roles-release',
  'roles-confirm-release-accept',
  'roles-yield',
  'experiment-ready',
];

test('no look of a plan lacks anything on any page', async () => {
  applyLanguage('ru');
  const { styles, preference } = dressedActivity('surprise');
  const found = new Map<string, string[]>();
  for (const look of styles) {
    await preference.save(look);
    // A picture that isn't there fails.
    render(entry.draw());
    found.set(
      look,
      needed.map(id => `${id}: ${screen.queryAllByTestId(id).length}`),
    );
    cleanup();
  }
  const [first, ...others] = found.values();
  expect(first!.filter(line => line.endsWith(' 0'))).toEqual([]);
  for (const other of others) expect(other).toEqual(first);
});
