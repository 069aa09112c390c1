/*
 * Checks reading, saving and notifying of a style preference against an in-memory store. Each
 * preference is made after its stored value is set, and failures are brought about by a rejected
 * read or a throwing `beforeWrite`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { validChatAura } from './chat-auras';
import { deviceStylePreference } from './device-style';

const KEY = 'style';
const store = (text: string) => keyValueStore.entries.set(KEY, text);

beforeEach(() => keyValueStore.entries.clear());
afterEach(() => {
  vi.restoreAllMocks();
  // Assigned directly and not as a spy, so restoring the mocks wouldn't remove it.
  keyValueStore.beforeWrite = undefined;
});

test('what is stored is read once for all who ask, and only a change is told', async () => {
  // "velvet" is no aura and becomes "classic", which is already current, so no listener is called.
  for (const [stored, aura, calls] of [
    ['satin', 'satin', 1],
    ['velvet', 'classic', 0],
    ['', 'classic', 0],
  ] as const) {
    store(stored);
    const reads = vi.spyOn(keyValueStore, 'getItem');
    const preference = deviceStylePreference(KEY, validChatAura);
    const heard = vi.fn();
    preference.watch(heard);
    expect(await Promise.all([preference.load(), preference.load()])).toEqual([aura, aura]);
    await preference.load();
    // Two loads at once share one read, and the third is answered from memory.
    expect([reads.mock.calls.length, heard.mock.calls.length]).toEqual([1, calls]);

    store('embrace');
    expect(await preference.reload()).toBe('embrace');
    // Lets the next round count its reads from zero.
    reads.mockRestore();
  }
});

test('a read that failed is done again', async () => {
  store('satin');
  vi.spyOn(keyValueStore, 'getItem').mockRejectedValueOnce(new Error('locked'));
  const preference = deviceStylePreference(KEY, validChatAura);
  // The failed read leaves the default and isn't marked as loaded, so the next call asks the store
  // again.
  expect(await preference.load()).toBe('classic');
  expect(await preference.load()).toBe('satin');
});

test('a slow read never undoes a choice, even one that could not be stored', async () => {
  store('embrace');
  const preference = deviceStylePreference(KEY, validChatAura);
  const loading = preference.load();
  await preference.save('satin');
  await loading;
  expect(preference.get()).toBe('satin');

  store('embrace');
  // The read begins before the save. `save` counts itself before writing, so "embrace" is ignored
  // even though the write fails, and "satin" stays.
  const again = preference.reload();
  keyValueStore.beforeWrite = () => {
    throw new Error('disk full');
  };
  await expect(preference.save('soft-light')).rejects.toThrow('disk full');
  expect(await again).toBe('satin');
});

test('choices are written in their order, past one that fails', async () => {
  const preference = deviceStylePreference(KEY, validChatAura);
  const written: (string | null)[] = [];
  keyValueStore.beforeWrite = (_, text) => {
    if (text === 'embrace') throw new Error('disk full');
    written.push(text);
  };
  // The cast gets an unknown name past the type check; `save` turns it into "classic" before it is
  // written.
  const choices = ['satin', 'embrace', 'soft-light', 'velvet' as 'classic'] as const;
  const results = await Promise.allSettled(choices.map(preference.save));
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  expect([written, preference.get()]).toEqual([['satin', 'soft-light', 'classic'], 'classic']);
});
