import { beforeEach, expect, test, vi } from 'vitest';
import { t } from '@/core/i18n/language';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state.memory';
import { notices } from '@/platform/notices.memory';
import { secrets } from '@/platform/secrets.memory';
import { setEntryProtection } from '../entry-protection';
import { drainAndroidActions, pendingAndroidActions } from '../reception/notification-actions';
import { setAndroidReception } from '../reception/reception-state';
import { clearNativePeerNotifications, notifyNativeMessage, provideMessageAlerts } from './message-notices';
import { notificationPreview } from './text-preview';

const owner = 'a'.repeat(64);
const anna = 'b'.repeat(64);
const boris = 'c'.repeat(64);
const group = 'd'.repeat(32);

const shown = () => [...notices.drawer.values()].map(({ title, body }) => `${title}: ${body}`);

beforeEach(async () => {
  provideMessageAlerts(async () => ({ sound: true, vibration: true, soundName: 'drop', soundUri: '' }));
  notices.drawer.clear();
  notices.allowed = 'granted';
  appState.change('background');
  setAndroidReception(true);
  await secrets.remove('rivu.entry-protection.v1');
});

test('a message shows while nobody looks, and a tap names its chat', async () => {
  await notifyNativeMessage({ id: '1', owner, peer: anna, name: 'Анна', body: 'Привет! Как дела?' });
  await notifyNativeMessage({ id: '2', owner, peer: boris, name: 'Борис', body: 'Ты где?' });
  await notifyNativeMessage({ id: 'g:3', owner, groupId: group, name: 'Дача', body: 'Едем' });
  await notifyNativeMessage({ id: '4', owner, peer: anna, name: 'Анна', together: true });
  expect(shown()).toEqual(['Анна: Привет!', 'Борис: Ты где?', 'Дача: Едем', `Анна: ${t('Откроем вместе')}`]);

  notices.tap('g:3');
  notices.tap('4');
  await drainAndroidActions();
  expect(pendingAndroidActions('open')).toEqual([
    { id: 'g:3', kind: 'open', groupId: group },
    { id: '4', kind: 'open', peer: anna, envelopeId: '4' },
  ]);
  clearNativePeerNotifications(anna);
  await androidRuntime().clearReadMessages?.(owner, [`p:${boris}:2`]);
  expect(shown()).toEqual([]);
});

test('a locked app shows nothing of what was written, not even before the lock', async () => {
  await notifyNativeMessage({ id: '0', owner, peer: anna, name: 'Анна', body: 'Секрет' });
  await setEntryProtection(true);
  await notifyNativeMessage({ id: '1', owner, peer: anna, name: 'Анна', body: 'Тайна' });
  expect(shown()).toEqual([`Анна: ${t('Новое сообщение')}`]);
});

test('a notice on its way while the profile is closed does not stay', async () => {
  const { show } = notices;
  vi.spyOn(notices, 'show').mockImplementationOnce(async notice => {
    await androidRuntime().stopBackground();
    await show(notice);
  });
  await notifyNativeMessage({ id: '1', owner, peer: anna, name: 'Анна', body: 'Тайна' });
  expect(shown()).toEqual([]);
  expect(await androidRuntime().messageAlertSnapshot?.()).toEqual({ owner: '', events: [] });
});

test.each<[string, () => unknown]>([
  ['the app is in front', () => appState.change('active')],
  ['nothing is received in the background', () => setAndroidReception(false)],
  ['the message no longer counts', () => false],
])('no notice comes when %s', async (_when, change) => {
  const counts = change() !== false;
  await notifyNativeMessage({ id: '1', owner, peer: anna, body: 'Привет' }, () => counts);
  expect(shown()).toEqual([]);
});

test.each([
  ['Да! Едем.', 'Да!'],
  ['первая строка\nвторая', 'первая строка'],
  ['первая\nвторая.  Третья', 'первая вторая.'],
  ['3.14 рубля', '3.14 рубля'],
  ['Ну... ладно', 'Ну...'],
  [' \n ', ''],
  ['😀'.repeat(200), '😀'.repeat(160)],
  ['geo:55.7558,37.6173;u=12\nУ входа', '📍 У входа'],
  ['geo:55.7558,37.6173;u=12', `📍 ${t('Место на карте')}`],
  ['📍 Геопозиция', `📍 ${t('Геопозиция')}`],
  ['Раунд 1\n\n[RIVU:GAME:1]{"v":1}', 'Раунд 1'],
  ['◉ Челендж · Challenge\nЗакат · море\n\n[RIVU:CHALLENGE:1]{"v":1}', '◉ Challenge'],
])('%j shows as %j', (text, preview) => {
  expect(notificationPreview(text)).toBe(preview);
});
