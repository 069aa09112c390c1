import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { openChat, openSettings } from './home-steps';
import { openJointLetters, showLettersAtHome } from './letter-steps';

async function apart(card: Locator, target: Locator): Promise<boolean> {
  const [one, other] = [(await card.boundingBox())!, (await target.boundingBox())!];
  const isBeside = (start: 'x' | 'y', length: 'width' | 'height') =>
    one[start] >= other[start] + other[length] || other[start] >= one[start] + one[length];
  return isBeside('x', 'width') || isBeside('y', 'height');
}

browserTest(
  'hints come one at a time, beside what they speak of, until somebody closes them or asks for them again',
  async ({ open }) => {
    const phone = { width: 360, height: 740, hints: true, fill: showLettersAtHome };
    const page = await open('Anna', { account: true, contacts: ['Boris'], ...phone });
    const card = page.getByTestId('tutorial-hint');
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    const sees = async (title: string, target: Locator) => {
      await card.getByText(title).waitFor();
      expect([await card.count(), await apart(card, target)]).toEqual([1, true]);
    };
    await sees('Пригласи близкого', button('Добавить собеседника'));
    await button('Дальше').click();
    await sees('Поделись моментом', button('Мой статус'));
    await button('Дальше').click();
    await sees('Начни разговор', button('Открыть диалог: Boris').last());
    await page.getByRole('tab', { name: 'Общие чаты' }).click();
    await sees('Собери своих', button('Создать общий чат'));
    await page.getByRole('tab').first().click();
    await sees('Побудьте вместе', page.getByTestId('home-together-shortcut'));
    await button('Понятно').click();
    // It is no wall: everything around it can be used.
    await openChat(page, 'Boris');
    await sees('Живой момент', button('Записать круглое видео'));
    await button('Дальше').click();
    await sees('Больше, чем слова', button('Действия в разговоре'));
    await page.goBack();
    await openJointLetters(page, 'me');
    const writeLetter = page.getByTestId('together-create');
    await writeLetter.click();
    await sees('Сложи важное', page.getByTestId('together-recipient'));
    await button('Закрыть подсказки').click();
    await card.waitFor({ state: 'detached' });

    for (const before of [writeLetter, page.getByRole('button', { name: 'Откроем вместе' }), page.getByRole('tab')]) {
      await page.goBack();
      await before.first().waitFor();
    }
    await openSettings(page, 'Темы');
    await page.waitForTimeout(1000);
    expect(await card.count()).toBe(0);
    await page.getByRole('switch', { name: 'Пару раз показать подсказки' }).click();
    await button('Назад к настройкам').click();
    await card.getByText('Твой любимый цвет').waitFor();
  },
);
