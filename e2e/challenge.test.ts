import type { Page } from 'playwright-core';
import { browserTest } from './browser-test';
import { openGroup, openNewGroup } from './group-steps';
import { choose, drawPhotos, film } from './picked-files';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const press = (page: Page, id: string) => page.getByTestId(id).locator('visible=true').click();
const toGroups = (page: Page) => button(page, 'К общим чатам').click();

browserTest('a challenge goes from one to the next, and one of its steps into another group', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  for (const group of ['Family', 'Friends']) {
    await openNewGroup(group, anna, { Boris: boris });
    if (group === 'Family') await Promise.all([anna, boris].map(toGroups));
  }
  const [photo] = await drawPhotos(anna, 1);
  await button(anna, 'Действия в разговоре').click();
  await button(anna, 'Полезное вместе').click();
  await button(anna, 'Челендж').click();
  await press(anna, 'challenge-new');
  // One thing after the other is asked for.
  await press(anna, 'challenge-first-step');
  await anna.getByTestId('challenge-title').fill('Улыбка');
  await anna.getByTestId('challenge-description').fill('Сними улыбку');
  await press(anna, 'challenge-rules-done');
  await press(anna, 'challenge-first-step');
  await press(anna, 'challenge-select-all');
  await press(anna, 'challenge-roster-done');
  await press(anna, 'challenge-first-step');
  await choose(anna, 'Из галереи', photo!);
  await press(anna, 'challenge-send');
  await anna.getByText('Ответили 1 из 2').waitFor();
  for (const _ of ['challenge', 'list']) await press(anna, 'activity-back');

  // The texts that end the challenge are there before the film.
  await boris.route('**/files/start', async route => {
    await boris.waitForTimeout(1500);
    await route.continue();
  });
  await boris.getByTestId('challenge-root-card').click();
  await press(boris, 'challenge-take');
  await choose(boris, 'Из галереи', await film(boris, 'smile.mp4', 1, 64, 48));
  await press(boris, 'challenge-send');
  await anna.getByTestId('challenge-completion-card').waitFor();

  await press(boris, 'challenge-continue');
  await boris.getByRole('radio', { name: 'Family' }).click();
  await press(boris, 'challenge-prepare-carry');
  await press(boris, 'challenge-transfer-people');
  await press(boris, 'challenge-select-all');
  await press(boris, 'challenge-roster-done');
  await press(boris, 'challenge-first-step');
  await press(boris, 'challenge-send');
  await boris.getByText('Ответили 1 из 2').waitFor();
  await toGroups(anna);
  await anna.getByText('◉ Приглашение в челендж · Challenge invitation', { exact: true }).waitFor();
  const unread = anna.getByRole('tab', { name: 'Общие чаты. Непрочитанных сообщений: 1' });
  await unread.waitFor();
  await openGroup(anna, 'Family');
  await anna.getByTestId('challenge-root-card').getByText('Принять челендж').waitFor();
  // Who has had the card before their eyes has read the invitation.
  await anna.waitForTimeout(1000);
  await toGroups(anna);
  await unread.waitFor({ state: 'hidden' });
});
