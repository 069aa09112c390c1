import { act, renderHook } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import type { EnvelopeMode, EnvelopeStyleId } from '../looks/look-list';
import { envelopePreferences, useEnvelopeAppearance } from './appearance';

const device = vi.hoisted(() => ({ isDark: false }));
vi.mock('react-native', async original => ({
  ...(await original<typeof import('react-native')>()),
  useColorScheme: () => (device.isDark ? 'dark' : 'light'),
}));

beforeEach(() => keyValueStore.entries.set('rivu.envelope-style.support.v1', 'j2'));

test.each<[EnvelopeMode, boolean, EnvelopeStyleId]>([
  ['support', false, 's1'],
  ['support', true, 's4'],
  ['together', false, 'j1'],
  ['together', true, 'j4'],
])('letters of the mode %s on a dark device (%s), until a style is chosen', async (mode, isDark, id) => {
  device.isDark = isDark;
  const { result } = renderHook(() => useEnvelopeAppearance(mode));
  await act(() => envelopePreferences[mode].load());
  expect(result.current).toMatchObject({ id, choice: 'system', dark: isDark, art: { uri: `envelope-themes/${id}` } });
});

test('a chosen style doesn’t follow the device', async () => {
  const { result } = renderHook(() => useEnvelopeAppearance('together'));
  await act(() => envelopePreferences.together.save('j3'));
  expect(result.current.id).toBe('j3');
  expect(result.current.cover).toEqual({ uri: 'envelope-reference/together/darkroom-cover' });
});
