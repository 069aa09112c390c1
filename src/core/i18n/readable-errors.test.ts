/*
 * Checks how raw failures become notices, and which of them a screen hides or takes for a lost
 * connection. Most cases compare Russian source texts; the later ones go through `t`, because
 * notices may also arrive translated and must be recognised by their source.
 */
import { expect, test } from 'vitest';
import { t } from './language';
import {
  isConnectionNotice,
  isGenericServerTimeout,
  networkErrorNotice,
  readableNetworkError,
  readableStorageError,
  STORAGE_FULL_NOTICE,
  serverTimeoutNotice,
  visibleError,
} from './readable-errors';

// Identity failures must fill the whole text, apart from outer blanks and an `Error:` prefix, so
// `today` at the end leaves it unchanged. Network failures may stand anywhere, but as whole words:
// `prefetch failed` is none, and comes back with its blanks.
test.each([
  ['TypeError: Network request failed', networkErrorNotice],
  ['java.net.UnknownHostException: rivu', networkErrorNotice],
  ['NSURLErrorDomain error -1009', networkErrorNotice],
  [' prefetch failed ', ' prefetch failed '],
  [' error:  direct services are disabled ', 'Сервер недоступен.'],
  ['Direct services are disabled today', 'Direct services are disabled today'],
  ['Direct service identity header mismatch', 'Не удалось подтвердить подлинность сервера.'],
  ['DirectError: Invalid public service identity request', 'Неверный ответ сервера.'],
  ['Direct service identity verification timed out', serverTimeoutNotice],
  ['RIVU_APP_MEDIA_V2_UPLOAD_V1:network', networkErrorNotice],
  ['RIVU_APP_MEDIA_V2_UPLOAD_V1:http-503', 'Сервер недоступен.'],
  ['RIVU_APP_MEDIA_V2_UPLOAD_V1:http-429', 'Сервер недоступен.'],
])('%j reads %j', (raw, readable) => {
  expect(readableNetworkError(raw)).toBe(readable);
});

test('codes of the secure protocol are no texts for people', () => {
  expect(t('SECURE_ROOM_NOT_JOINED', [], 'ru')).toContain('Не удалось подготовить защищённый чат.');
  expect(t('INVALID_SECURE_QUEUE', [], 'ru')).toContain('Не удалось подготовить защищённый чат.');
});

// `t` finds the raw failure before it looks for a translation, so callers needn't convert it
// first.
test('says that the device is full', () => {
  expect(readableStorageError('write: Database or disk is full (13)')).toBe(STORAGE_FULL_NOTICE);
  expect(t('ENOSPC: no space', [], 'ru')).toBe(STORAGE_FULL_NOTICE);
});

// Silent notices are matched loosely: a missing full stop, `е` for `ё` or another case still hides
// them. A lost connection is not silent and gets its notice.
test.each([
  [undefined, ''],
  [serverTimeoutNotice.slice(0, -1), ''],
  ['Срок хранения файла истек или отправка отменена!', ''],
  ['медиа больше не доступно', ''],
  ['Ошибка: собеседник еще не подключён.', ''],
  ['Failed to fetch', networkErrorNotice],
  ['Повреждённое вложение.', 'Повреждённое вложение.'],
])('of %j a screen shows %j', (failure, shown) => {
  expect(visibleError(failure)).toBe(shown);
});

// Calling `t` also loads the language, which lets the translated notice be traced back to its
// Russian source.
test('hides notices that arrive translated', () => {
  for (const to of ['en', 'de', 'fr', 'it'] as const) {
    expect(isGenericServerTimeout(t(serverTimeoutNotice, [], to))).toBe(true);
    expect(visibleError(t('Медиа больше недоступно.', [], to))).toBe('');
  }
});

// The offline sentence counts only with its full stop. Without it, it becomes
// `networkErrorNotice`, which isn't among the connection notices itself. The German sentence
// counts because each notice is also compared after `translate`.
test.each([
  ['Failed to fetch', true],
  ['The Internet connection appears to be offline.', true],
  ['The Internet connection appears to be offline', false],
  ['Direct service identity verification failed', true],
  ['Der Server ist nicht erreichbar.', true],
  [networkErrorNotice, false],
  ['', false],
])('%j is a connection notice: %s', (text, expected) => {
  expect(isConnectionNotice(text, notice => t(notice, [], 'de'))).toBe(expected);
});
