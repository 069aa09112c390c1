import { act, fireEvent, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { appState } from '@/platform/app-state.memory';
import { devicePermissions } from '@/platform/device-permission.memory';
import * as links from '@/platform/open-link.memory';
import { isMediaPermissionNotice, requestMediaPermission } from './media-permission';
import { TransientNotice } from './transient-notice';

beforeEach(() => applyLanguage('ru'));
afterEach(() => {
  vi.restoreAllMocks();
  appState.change('active');
  Object.assign(devicePermissions, { granted: new Set(), willGrant: true, asked: [] });
});

test.each([
  ['Разрешите доступ к микрофону в настройках устройства.', true],
  ['Нет доступа к камере', true],
  ['Allow ACCESS to the microphone', true],
  ['Сервер недоступен.', false],
  ['Собеседник выключил микрофон.', false],
])('"%s" is about a missing permission: %s', (text, expected) => {
  expect(isMediaPermissionNotice(text)).toBe(expected);
});

test('a notice about the microphone leads to the settings, or says how to find them', async () => {
  const { getByRole, queryByText } = render(<TransientNotice>Нет доступа к микрофону</TransientNotice>);
  const press = () => act(async () => void fireEvent.click(getByRole('link')));
  await press();
  expect(links.openedLinks).toEqual(['settings']);
  expect(queryByText(/вернитесь в приложение/)).toBeNull();
  vi.spyOn(links, 'openAppSettings').mockRejectedValue(new Error('none'));
  await press();
  expect(queryByText(/вернитесь в приложение/)).not.toBeNull();
});

test('the person is asked once, only in front of the app, and a refusal is an answer', async () => {
  appState.change('background');
  expect(await requestMediaPermission('camera')).toBe(false);
  appState.change('active');
  devicePermissions.willGrant = false;
  expect(await requestMediaPermission('')).toBe(false);
  devicePermissions.willGrant = true;
  expect(await requestMediaPermission('camera')).toBe(true);
  appState.change('background');
  expect(await requestMediaPermission('camera')).toBe(true);
  expect(devicePermissions.asked).toEqual(['microphone', 'camera']);
});
