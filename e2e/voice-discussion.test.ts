import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest, type Stage } from './browser-test';
import { message, messageField } from './chat-steps';
import { openNewGroup } from './group-steps';
import { openChat } from './home-steps';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true, disabled: false });
const track = (page: Page) => page.getByRole('slider', { name: 'Момент в исходном голосовом' });

async function openPhones({ open }: Stage): Promise<[anna: Page, boris: Page]> {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  for (const page of [anna, boris]) await page.context().grantPermissions(['microphone']);
  return [anna, boris];
}

/** Speaks for so long, or a little longer, into whatever lies in front, and sends it. */
async function speak(page: Page, seconds: number): Promise<void> {
  await button(page, 'Записать голосовое сообщение').last().press('Space');
  await page.getByRole('timer', { name: new RegExp(`^Идёт запись: 00:0[${seconds}-9]$`) }).waitFor();
  await button(page, 'Приостановить запись').press('Space');
  await button(page, 'Отправить аудиозапись').click();
}

/** Presses the only voice message of the chat beside its controls, and goes to a moment in it. */
async function goTo(page: Page, second: number): Promise<void> {
  await button(page, 'Воспроизвести').waitFor();
  const { x, y, height } = (await page.getByRole('group', { name: 'Действия с сообщением' }).first().boundingBox())!;
  await page.touchscreen.tap(x + 12, y + height - 6);
  const length = Number(await track(page).getAttribute('aria-valuemax'));
  const bar = (await track(page).boundingBox())!;
  await page.touchscreen.tap(bar.x + (bar.width * (1000 * second + 400)) / length, bar.y + bar.height / 2);
  await page.getByText(`Спросить здесь · 00:${String(second).padStart(2, '0')}`).waitFor();
}

async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Что хочется уточнить?' }).fill(text);
  await button(page, 'Отправить').click();
  await page.getByText('Сохранено в чате. Доставка продолжится автоматически.').waitFor();
}

browserTest('people ask about a moment of a voice message, and hear the answer there', async stage => {
  const [anna, boris] = await openPhones(stage);
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  await speak(anna, 5);
  await goTo(boris, 3);
  await say(boris, 'What was that?');
  await button(boris, 'Голос').click();
  await speak(boris, 1);
  await boris.getByText('Вопросы к моментам · 2').waitFor();

  await message(anna, 'What was that?').getByText('What was that?').click();
  await anna.getByText('Ответить на вопрос · 00:03').waitFor();
  await button(anna, 'Ответить на вопрос').first().click();
  await anna.keyboard.type('The kettle');
  await button(anna, 'Отправить').click();
  await boris.getByText('Ответ · Anna').waitFor();
  await button(boris, 'С обсуждением').click();
  await track(boris).press('ArrowLeft');
  await button(boris, 'Слушать').first().click();
  // The question, the answer, what was asked aloud, and on with the voice message.
  await button(boris, 'Продолжить').click();
  await boris.getByText('Прочитайте вставку и продолжите голосовое.').waitFor();
  await button(boris, 'Продолжить').click();
  await button(boris, 'Пауза').waitFor();
  await button(boris, 'Продолжить').waitFor({ state: 'detached' });
  await expect.poll(async () => Number(await track(boris).getAttribute('aria-valuenow'))).toBeGreaterThan(3100);
});

browserTest('a group talks about a moment, too', async stage => {
  const [anna, boris] = await openPhones(stage);
  await openNewGroup('Weekend', anna, { Boris: boris });
  // Whoever makes a group is told of the others, and can't speak meanwhile.
  await speak(boris, 3);
  await goTo(anna, 2);
  await say(anna, 'Where?');
  await message(boris, 'Where?').getByText('Where?').click();
  await boris.getByText('Ответить на вопрос · 00:02').waitFor();
  await say(boris, 'At the lake');
  await anna.getByText('Ответ · Boris').waitFor();

  // What wasn't sent there isn't lost.
  await anna.getByRole('textbox', { name: 'Что хочется уточнить?' }).fill('Which one');
  await button(anna, 'Закрыть').click();
  await expect.poll(() => messageField(anna).inputValue()).toBe('Which one');
});
