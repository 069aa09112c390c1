/*
 * Runs the access rules and the stored choices together, under fake timers, against a mocked
 * server and a store in memory. Both keep their state in their modules, so a choice that one test
 * saves is still there in the next. After each test only the shared `server` is closed, so a test
 * that brings another one has to close it itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_QUALITY_LIMITS } from '@/net/api/records/quality-access';
import { keyValueStore } from '@/platform/key-value-store.memory';
import {
  closeQualityAccess,
  dedicatedClient,
  maintainQualityAccess,
  refreshQualityAccess,
  warmQualityAccess,
  watchQualityAccess,
} from './quality-access';
import { effectiveVoiceSelection, saveVoiceQuality, videoQualityLimit, voiceQuality } from './quality-settings';

const answer = (revision: number, dedicated: boolean) =>
  ({ version: 1, revision, dedicated, limits: DEFAULT_QUALITY_LIMITS }) as const;
const server = { getQualityAccess: vi.fn(async () => answer(1, true) as ReturnType<typeof answer>) };
const CHOICE = 'Ручной выбор качества недоступен.';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  closeQualityAccess(server);
  vi.useRealTimers();
});

const warm = async () => {
  warmQualityAccess(server);
  await vi.advanceTimersByTimeAsync(0);
};

test('who may choose does, until the server has kept silent for too long', async () => {
  // With no server known, the picture gets the smaller of 2_500_000 and 250 kbit/s, which is
  // 250_000.
  expect([effectiveVoiceSelection(), videoQualityLimit()]).toEqual([{ mode: 'auto', ceiling: 24 }, 250_000]);
  await expect(saveVoiceQuality('good')).rejects.toThrow(CHOICE);
  await warm();
  await saveVoiceQuality('good');
  expect(keyValueStore.entries.get('roda.voice-quality.v1')).toBe('good');
  expect([effectiveVoiceSelection(), videoQualityLimit()]).toEqual([{ mode: 'good', ceiling: 64 }, 2_500_000]);
  const changed = vi.fn();
  watchQualityAccess(changed);
  // The lapse timer fires at exactly 300_000 ms, when the right no longer holds. The limits stay
  // known, so the ordinary ones apply now.
  await vi.advanceTimersByTimeAsync(300_000);
  expect(changed).toHaveBeenCalledOnce();
  expect([effectiveVoiceSelection(), videoQualityLimit()]).toEqual([{ mode: 'auto', ceiling: 48 }, 900_000]);
});

test('the server is asked when that is due, and an answer that was overtaken counts as none', async () => {
  server.getQualityAccess.mockClear();
  await warm();
  await warm();
  maintainQualityAccess(server);
  expect(server.getQualityAccess).toHaveBeenCalledOnce();
  // The same revision with other content counts as outdated, so the right is withdrawn until an
  // answer fits again.
  server.getQualityAccess.mockResolvedValueOnce(answer(1, false));
  await refreshQualityAccess();
  expect(dedicatedClient()).toBe(false);
  await vi.advanceTimersByTimeAsync(240_000);
  maintainQualityAccess(server);
  await vi.advanceTimersByTimeAsync(0);
  expect(dedicatedClient()).toBe(true);

  server.getQualityAccess.mockClear();
  // A clock that was set back by a day must not put off the next request.
  vi.setSystemTime(Date.now() - 86_400_000);
  maintainQualityAccess(server);
  expect(server.getQualityAccess).toHaveBeenCalledOnce();
});

test('a choice holds for nobody who came meanwhile', async () => {
  await warm();
  await saveVoiceQuality('balanced');
  // The scope is taken here, before `other` replaces the server, so the save fails although
  // `other` grants the right, too.
  const late = saveVoiceQuality('good');
  const other = { getQualityAccess: async () => answer(2, true) };
  warmQualityAccess(other);
  await expect(late).rejects.toThrow(CHOICE);
  await vi.advanceTimersByTimeAsync(0);
  expect(voiceQuality()).toBe('balanced');
  closeQualityAccess(other);
});
