import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { browserTest } from './browser-test';
import { fingerOf, middleOf } from './finger';
import { openChat } from './home-steps';
import { setHidden } from './notice-drawer';
import { takeDevicesAway } from './received-media';

const RECORD = 'Записать голосовое сообщение';

const middleOfButton = (page: Page, name: string) => middleOf(page.getByRole('button', { name, disabled: false }));

/** The timer has come to one of these seconds, or is far beyond them: a busy machine looks late. */
const runsFor = (seconds: string) => new RegExp(`^Идёт запись: (00:0${seconds}|00:[1-9].|0[1-9]:..)$`);

browserTest('a voice message is spoken by holding, sent and heard', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await anna.context().grantPermissions(['microphone']);
  await openChat(anna, 'Boris');
  await openChat(boris, 'Anna');
  const finger = await fingerOf(anna);
  const button = await middleOfButton(anna, RECORD);
  const seconds = async () => {
    const label = await anna.getByRole('timer').getAttribute('aria-label');
    return Number(label!.slice(-2));
  };

  await finger.press(button);
  await finger.lift();
  await anna.waitForTimeout(700);
  await anna.getByRole('button', { name: RECORD }).waitFor();
  expect(await anna.getByRole('alert').count()).toBe(0);

  // Held, released, and held again.
  await finger.press(button);
  await anna.getByRole('timer', { name: runsFor('[1-9]') }).waitFor();
  await finger.lift();
  await anna.getByRole('timer', { name: 'Запись на паузе' }).waitFor();
  const before = await seconds();
  await anna.waitForTimeout(1100);
  expect(await seconds()).toBe(before);
  const resumed = await middleOfButton(anna, 'Продолжить аудиозапись');
  await finger.press(resumed);
  await finger.move({ x: resumed.x - 150, y: resumed.y - 100 });
  await finger.lift();
  // It goes on without the finger, and nothing was sent.
  await anna.getByRole('timer', { name: runsFor('[3-9]') }).waitFor();
  await finger.press(await middleOfButton(anna, 'Приостановить запись'));
  await finger.lift();
  // A reload right after that would take it along.
  const asksBeforeLeaving = () =>
    anna.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })));
  expect(await asksBeforeLeaving()).toBe(true);
  await anna.getByRole('button', { name: 'Отправить аудиозапись' }).click();
  await expect.poll(asksBeforeLeaving).toBe(false);

  const play = boris.getByRole('button', { name: 'Воспроизвести' });
  await play.click();
  // Once it runs, its speed is changed, and then it is paused. The page itself presses: a busy machine would come after the end.
  await boris.waitForFunction(() => {
    const seen = document.body.textContent;
    if (!/0:0[1-9] . 0:(0[3-9]|[1-9])/.test(seen)) return false;
    const isFast = seen.includes('1.5×');
    const name = isFast ? 'Пауза' : 'Скорость воспроизведения';
    document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!.click();
    return isFast;
  });
  await play.waitFor();
  const slider = boris.getByRole('slider', { name: 'Голосовое сообщение' });
  const { x, y, width, height } = (await slider.boundingBox())!;
  await (await fingerOf(boris)).swipe({ x: x + 5, y: y + height / 2 }, { x: x + width, y: y + height / 2 });
  await expect.poll(async () => Number(await slider.getAttribute('aria-valuenow'))).toBeGreaterThanOrEqual(3);
});

browserTest('what comes by itself leaves a recording to be sent', async ({ open }) => {
  const anna = await open('Anna', { account: true, contacts: ['Boris'] });
  const boris = await open('Boris', { account: true });
  await anna.context().grantPermissions(['microphone']);
  await openChat(anna, 'Boris');
  const isRunning = (seconds: string) => anna.getByRole('timer', { name: runsFor(seconds) }).waitFor();
  const isPaused = () => anna.getByRole('timer', { name: 'Запись на паузе' }).waitFor();
  const goOn = () => anna.getByRole('button', { name: 'Продолжить аудиозапись', disabled: false }).press('Space');

  // Without a finger: a press begins, the next one pauses.
  await anna.getByRole('button', { name: RECORD, disabled: false }).press('Space');
  await isRunning('[1-9]');
  await setHidden(anna, true);
  await setHidden(anna, false);
  await isPaused();

  await goOn();
  await isRunning('[2-9]');
  await boris.getByRole('tab', { name: 'Общие чаты' }).click();
  await boris.getByRole('button', { name: 'Создать общий чат' }).click();
  await boris.getByRole('textbox', { name: 'Название чата' }).fill('Weekend');
  await boris.getByRole('checkbox', { name: 'Anna' }).click();
  await boris.getByRole('button', { name: 'Создать чат' }).click();
  const accept = anna.getByRole('button', { name: 'Принять' });
  await accept.waitFor();
  // Meant for the recording, or for a text.
  await anna.keyboard.press('Space');
  await anna.keyboard.press('Enter');
  await anna.waitForTimeout(500);
  await accept.click();
  await accept.waitFor({ state: 'detached' });
  await isPaused();

  await goOn();
  await isRunning('[3-9]');
  await takeDevicesAway(anna);
  await anna.getByText('Запись прервана другим звуком или звонком.').waitFor();
  // The group that she has joined meanwhile waits until she is done here.
  await anna.getByText('Чат «Weekend» откроется, когда вы здесь закончите.').waitFor();
  await anna.getByRole('button', { name: 'Отправить аудиозапись' }).click();
  await anna.getByText('Участников: 2').waitFor();
  await anna.getByRole('button', { name: 'К общим чатам' }).click();
  await anna.getByRole('tab', { name: 'Чаты', exact: true }).click();
  await openChat(anna, 'Boris');
  await anna.getByRole('button', { name: 'Воспроизвести' }).waitFor();
});
