/*
 * Checks when shouldSoundIncoming lets a message be heard, by replacing the replies on the `phone`
 * object. What was announced or heard is kept in module state, so each call depends on those
 * before it.
 */
import { expect, test } from 'vitest';
import { provideNativeModule } from '@/native/find-module.memory';
import { androidRuntimeStandIn } from '@/native/stand-ins/android-runtime';
import { appState } from '@/platform/app-state.memory';
import type { AlertEvent } from './announced-alerts';
import { shouldSoundIncoming } from './message-sound';

const owner = 'a'.repeat(64);
const chat = `p:${'b'.repeat(64)}`;
const event = (number: number): AlertEvent => {
  return { event: `${chat}:${number.toString().padStart(32, '0')}`, time: number };
};
const phone = { ...androidRuntimeStandIn };
provideNativeModule('RuzeZivuvorIzovera', phone);

/** The app looks anew at what the device has announced meanwhile. */
function comeBack(): void {
  // The new look is taken at `active`, and shouldSoundIncoming waits for it, so nothing has to be
  // awaited here.
  appState.change('background');
  appState.change('active');
}

test('what the device has announced, or what is older, is not heard once more', async () => {
  phone.messageAlertSnapshot = async () => ({ owner, events: [event(5).event] });
  comeBack();
  const history = () => [1, 3, 5, 7, 8].map(event);
  const sounds = (profile: string, ...numbers: number[]) =>
    shouldSoundIncoming(profile, chat, numbers.map(event), history);
  expect(await sounds(owner, 5)).toBe(false);
  expect(await sounds(owner, 3)).toBe(false);
  // 1 is older than the announced 5, but 7 is newer, and one new message is enough.
  expect(await sounds(owner, 1, 7)).toBe(true);
  // 7 was heard in the call before.
  expect(await sounds(owner, 7)).toBe(false);
  // The snapshot names `owner`, so it silences nothing for another profile.
  expect(await sounds('c'.repeat(64), 5)).toBe(true);

  phone.messageAlertSnapshot = async () => {
    throw new Error('No service');
  };
  comeBack();
  // A failed look counts as an empty snapshot, which no longer holds 5 back.
  expect(await sounds(owner, 5)).toBe(true);
});

test('the chat on screen is silent while the app is in front', async () => {
  const sounds = (isVisible: boolean) =>
    shouldSoundIncoming(
      owner,
      chat,
      [event(9)],
      () => [],
      () => isVisible,
    );
  phone.notificationStatus = async () => ({
    ...(await androidRuntimeStandIn.notificationStatus()),
    appForeground: true,
  });
  expect([await sounds(true), await sounds(false)]).toEqual([false, true]);
  phone.notificationStatus = async () => {
    throw new Error('No service');
  };
  // Without a status the app doesn't count as being in front, so the message is heard.
  expect(await sounds(true)).toBe(true);
});
