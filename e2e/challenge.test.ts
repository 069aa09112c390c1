import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { button } from './buttons';
import { message, write } from './chat-steps';
import { openGroup, openNewGroup } from './group-steps';
import { setHidden } from './notice-drawer';
import { choose, drawPhotos, film, type PickedFile } from './picked-files';

const press = (page: Page, id: string) => page.getByTestId(id).locator('visible=true').click();
const toGroups = (page: Page) => button(page, 'К общим чатам').click();

/** A new challenge for everybody in the chat, by the buttons that lead to its words and its people. */
async function prepare(page: Page, toWords: string, toPeople: string): Promise<void> {
  await button(page, 'Действия в разговоре').click();
  await button(page, 'Полезное вместе').click();
  await button(page, 'Челендж').click();
  await press(page, 'challenge-new');
  await press(page, toWords);
  await page.getByTestId('challenge-title').fill('Улыбка');
  await page.getByTestId('challenge-description').fill('Сними улыбку');
  await press(page, 'challenge-rules-done');
  await press(page, toPeople);
  await press(page, 'challenge-select-all');
  await press(page, 'challenge-roster-done');
}

async function launch(page: Page, step: PickedFile): Promise<void> {
  await press(page, 'challenge-first-step');
  await choose(page, 'Из галереи', step);
  await press(page, 'challenge-send');
  // They put the phone away at once.
  await setHidden(page, true);
  await page.getByText('Шаг 1').waitFor();
  await setHidden(page, false);
}

async function prepareAnswer(page: Page, step: PickedFile): Promise<void> {
  await page.getByTestId('challenge-root-card').getByText('Принять челендж').click();
  await press(page, 'challenge-take');
  await choose(page, 'Из галереи', step);
}

async function answer(page: Page, step: PickedFile): Promise<void> {
  await prepareAnswer(page, step);
  await press(page, 'challenge-send');
}

/** Its owner does so before everybody has answered. */
async function end(page: Page): Promise<void> {
  await press(page, 'challenge-details');
  await press(page, 'challenge-finish');
  await press(page, 'challenge-finish-confirm');
  await page.getByTestId('challenge-finished-summary').waitFor();
}

// What a phone was asking for just when somebody left the group.
const LEFT = /status of 40[49]/;
const scenario = 'a challenge goes from one to the next, and one of its steps into another group';

browserTest(
  scenario,
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris', 'Vera', 'Gleb'] });
    const [boris, vera, gleb] = (await Promise.all(
      ['Boris', 'Vera', 'Gleb'].map(name => open(name, { account: true })),
    )) as [Page, Page, Page];
    await openNewGroup('Family', anna, { Boris: boris });
    await Promise.all([anna, boris].map(toGroups));
    await openNewGroup('Friends', anna, { Boris: boris, Vera: vera, Gleb: gleb });
    const [photo] = await drawPhotos(anna, 1);
    const smile = await film(boris, 'smile.mp4', 1, 64, 48);

    // One thing after the other is asked for.
    await prepare(anna, 'challenge-first-step', 'challenge-first-step');
    await launch(anna, smile);

    // In turn: one after the other, and one of them never.
    await answer(boris, photo!);
    await answer(vera, smile);
    await anna.getByText('Шаг 3').waitFor();
    await gleb.getByTestId('challenge-root-card').getByText('Принять челендж').click();
    await press(gleb, 'challenge-take');
    await press(gleb, 'activity-updates');
    await gleb.getByTestId('activity-updates-panel').getByText('Ответили 3 из 4').waitFor();
    await press(gleb, 'activity-close-updates');
    await choose(gleb, 'Из галереи', photo!);
    await gleb.getByTestId('challenge-comment').fill('Almost');
    await end(anna);
    await gleb.getByText('Челендж уже завершён').waitFor();
    // What he has written isn't gone with one press too many.
    for (const _ of ['preview', 'first']) await press(gleb, 'activity-back');
    await gleb.getByRole('alertdialog').getByText('Удалить', { exact: true }).click();
    await press(gleb, 'activity-back');
    await gleb.getByTestId('challenge-completion-card').waitFor();

    // Somebody leaves: what is there can still be watched, one step after the other, with one player at most.
    await button(gleb, 'Настройки чата').click();
    await button(gleb, 'Выйти из чата').click();
    await button(gleb, 'Подтвердить').click();
    await press(vera, 'challenge-play');
    for (const step of [1, 2, 3]) {
      await vera.getByText(`Шаг ${step} из 3`).waitFor();
      expect(await vera.locator('video').count()).toBeLessThan(2);
    }

    // In any order, and with a step of somebody else.
    await press(boris, 'challenge-carry-choose-step');
    await press(boris, 'challenge-carry-step-1');
    await press(boris, 'challenge-select-carry');
    await boris.getByRole('radio', { name: 'Family' }).click();
    await press(boris, 'challenge-prepare-carry');
    // Not what he calls people himself.
    await boris.getByText('Автор шага · Boris').waitFor();
    await press(boris, 'challenge-transfer-people');
    await press(boris, 'challenge-select-all');
    await press(boris, 'challenge-roster-done');
    await press(boris, 'challenge-mode-free');
    await press(boris, 'challenge-first-step');
    await press(boris, 'challenge-send');
    await boris.getByText('Шаг 1').waitFor();
    for (const _ of ['challenge', 'list']) await press(anna, 'activity-back');
    await toGroups(anna);
    await anna.getByText('◉ Приглашение в челендж', { exact: true }).waitFor();
    const unread = anna.getByRole('tab', { name: 'Общие чаты. Непрочитанных сообщений: 1' });
    await unread.waitFor();
    await openGroup(anna, 'Family');
    // Who has had the card before their eyes has read the invitation.
    await anna.waitForTimeout(1000);

    // The texts that end the challenge are there before the film.
    await anna.route('**/files/start', async route => {
      await anna.waitForTimeout(1500);
      await route.continue();
    });
    await answer(anna, smile);
    await boris.getByTestId('challenge-finished-summary').waitFor();
    await press(anna, 'activity-back');
    await toGroups(anna);
    await unread.waitFor({ state: 'hidden' });
  },
  { expected: LEFT },
);

browserTest(
  'people come too late for a challenge, answer at once, and leave while it is prepared',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Vera', 'Gleb'] });
    const [vera, gleb] = [await open('Vera', { account: true }), await open('Gleb', { account: true })];
    await openNewGroup('Friends', anna, { Vera: vera, Gleb: gleb });
    const [photo, other] = await drawPhotos(anna, 2);
    const prepareFree = async () => {
      await prepare(anna, 'challenge-rules', 'challenge-members');
      await press(anna, 'challenge-mode-free');
    };

    await prepareFree();
    await launch(anna, photo!);
    await prepareAnswer(vera, other!);
    await vera.context().setOffline(true);
    await press(vera, 'challenge-send');
    await vera.getByText('Шаг 2').waitFor();
    await end(anna);
    await vera.context().setOffline(false);
    for (const page of [anna, vera]) await page.getByTestId('challenge-late-step').waitFor();
    for (const page of [anna, anna, vera]) await press(page, 'activity-back');

    // Neither of them knows that all have answered, and everybody leaves at once.
    await prepareFree();
    await launch(anna, photo!);
    for (const page of [vera, gleb]) await prepareAnswer(page, other!);
    for (const page of [vera, gleb]) {
      await page.context().setOffline(true);
      await press(page, 'challenge-send');
      await page.getByText('Шаг 2').waitFor();
    }
    for (const page of [vera, gleb]) await page.context().setOffline(false);
    for (const page of [anna, vera, gleb]) await page.getByTestId('challenge-finished-summary').waitFor();
    for (const page of [anna, anna, vera, gleb]) await press(page, 'activity-back');
    await anna.getByTestId('challenge-completion-card').nth(1).waitFor();

    await prepareFree();
    await button(gleb, 'Настройки чата').click();
    await button(gleb, 'Выйти из чата').click();
    await button(gleb, 'Подтвердить').click();
    await anna.getByText('Больше не в чате: Gleb').waitFor();
  },
  { expected: /status of 40[49]|ERR_INTERNET_DISCONNECTED/ },
);

browserTest(
  'who has come while somebody wrote and began a challenge without a network gets it if they say so, once for all of it',
  async ({ open }) => {
    const anna = await open('Anna', { account: true, contacts: ['Boris', 'Vera'] });
    const [boris, vera] = [await open('Boris', { account: true }), await open('Vera', { account: true })];
    await openNewGroup('Friends', anna, { Boris: boris });
    const [photo] = await drawPhotos(boris, 1);
    await boris.context().setOffline(true);
    for (const text of ['Who comes?', 'To the lake']) await write(boris, text);
    await prepare(boris, 'challenge-first-step', 'challenge-first-step');
    await launch(boris, photo!);
    for (const _ of ['challenge', 'list']) await press(boris, 'activity-back');

    await button(anna, 'Настройки чата').click();
    await button(anna, 'Добавить').click();
    await anna.getByRole('checkbox', { name: 'Vera' }).click();
    await button(anna, 'Добавить').click();
    await button(vera, 'Принять').click();
    await vera.getByText('Участников: 3').waitFor();
    await boris.context().setOffline(false);
    const question = boris.getByText('Отправить всё нынешним участникам?');
    await question.waitFor();
    await boris.waitForTimeout(2000);
    expect(await question.count()).toBe(1);
    await button(boris, 'Повторить отправку').click();
    for (const text of ['Who comes?', 'To the lake']) await message(vera, text).waitFor();
    await vera.getByTestId('challenge-root-card').waitFor();
    await question.waitFor({ state: 'hidden' });
  },
  { expected: /status of 409|ERR_INTERNET_DISCONNECTED/ },
);
