import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { openNewGroup } from './group-steps';
import { choose, drawPhotos, film } from './picked-files';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const press = (page: Page, id: string) => page.getByTestId(id).locator('visible=true').click();

/** From the chat to what was begun there, and to something new. */
async function openChallenges(page: Page): Promise<void> {
  await button(page, 'Действия в разговоре').click();
  await button(page, 'Полезное вместе').click();
  await button(page, 'Челендж').click();
}

browserTest('a challenge goes from one to the next', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await openNewGroup('Friends', anna, { Boris: boris });
  const [photo] = await drawPhotos(anna, 1);

  await openChallenges(anna);
  await press(anna, 'challenge-new');
  await press(anna, 'challenge-first-step');
  await anna.getByTestId('challenge-title').fill('Улыбка');
  await anna.getByTestId('challenge-description').fill('Сними улыбку');
  await press(anna, 'challenge-rules-done');
  await press(anna, 'challenge-first-step');
  await press(anna, 'challenge-select-all');
  await press(anna, 'challenge-roster-done');
  await press(anna, 'challenge-first-step');
  await choose(anna, 'Из галереи', photo!);
  await anna.getByTestId('challenge-comment').fill('Начинаю');
  await press(anna, 'challenge-send');
  await anna.getByText('Ответили 1 из 2').waitFor();

  await boris.getByTestId('challenge-root-card').click();
  await press(boris, 'challenge-take');
  await choose(boris, 'Из галереи', await film(boris, 'smile.mp4', 1, 64, 48));
  await press(boris, 'challenge-send');
  await boris.getByText('Челендж завершён').first().waitFor();
  await anna.getByText('Челендж завершён').first().waitFor();
  expect(await anna.getByText('Ответили 2 из 2').count()).toBeGreaterThan(0);
});
