import { expect, test, vi } from 'vitest';
import { type ChatAuraStorage, createChatAuraPreference } from './chat-aura-preference';
import { type ChatAuraId, type ChatAuraStyle, chatAuraStyle } from './chat-auras';
import type { ThemeId } from './themes';

test.each<[ThemeId, ChatAuraId, boolean, Partial<ChatAuraStyle>]>([
  ['gray-blue', 'classic', true, { fill: '#cceaff', edge: '#b6d5eb' }],
  ['gray-blue', 'classic', false, { shadow: '0 1px 3px rgba(20,45,66,0.09)' }],
  [
    'gray-blue',
    'soft-light',
    true,
    { fill: '#d4edfe', from: '#b7defa', middle: '#d4edfe', to: '#dff2ff', edge: '#9ecff3', innerEdge: '#f4faff' },
  ],
  [
    'dark',
    'soft-light',
    false,
    { fill: '#414149', from: '#43424a', middle: '#41414a', to: '#4e4c53', edge: '#587087', innerEdge: '#646268' },
  ],
])('%s, %s, outgoing: %s', (theme, aura, isOutgoing, expected) => {
  const style = chatAuraStyle(aura, theme, isOutgoing);
  expect(style).toMatchObject(expected);
  expect(chatAuraStyle(aura, theme, isOutgoing)).toBe(style);
});

test('an own classic bubble has no shadow', () => {
  expect(chatAuraStyle('classic', 'gray-blue', true)).not.toHaveProperty('shadow');
});

function createStorage(stored?: string) {
  const storage: ChatAuraStorage & { stored?: string; reads: number } = {
    stored,
    reads: 0,
    read: async () => {
      storage.reads++;
      return storage.stored;
    },
    write: async id => {
      storage.stored = id;
    },
  };
  return storage;
}

test('a load takes what is stored, once for all who ask, and tells only of a change', async () => {
  for (const [stored, aura, calls] of [
    ['satin', 'satin', 1],
    ['velvet', 'classic', 0],
    [undefined, 'classic', 0],
  ] as const) {
    const storage = createStorage(stored);
    const preference = createChatAuraPreference(storage);
    const heard = vi.fn();
    preference.watch(heard);
    expect(await Promise.all([preference.load(), preference.load()])).toEqual([aura, aura]);
    expect([storage.reads, heard.mock.calls.length]).toEqual([1, calls]);
  }
});

test('a slow load never undoes a choice, even one that could not be stored', async () => {
  const storage = createStorage('embrace');
  const preference = createChatAuraPreference(storage);
  const loading = preference.load();
  await preference.save('satin');
  await loading;
  expect(preference.get()).toBe('satin');

  storage.stored = 'embrace';
  const again = preference.load();
  storage.write = async () => {
    throw new Error('disk full');
  };
  await expect(preference.save('soft-light')).rejects.toThrow('disk full');
  expect(await again).toBe('satin');
});

test('saves are written in the order of the choices, past one that fails', async () => {
  const storage = createStorage();
  const written: string[] = [];
  storage.write = async id => {
    if (id === 'embrace') throw new Error('disk full');
    await new Promise(resolve => setTimeout(resolve, written.length ? 0 : 5));
    written.push(id);
  };
  const preference = createChatAuraPreference(storage);
  const choices = ['satin', 'embrace', 'soft-light', 'velvet' as ChatAuraId] as const;
  const results = await Promise.allSettled(choices.map(preference.save));
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  expect([written, preference.get()]).toEqual([['satin', 'soft-light', 'classic'], 'classic']);
});
