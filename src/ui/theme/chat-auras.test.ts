/*
 * Pins the computed bubble colours for chosen themes and auras, and the reuse of finished styles.
 */
import { expect, test } from 'vitest';
import { type ChatAuraId, type ChatAuraStyle, chatAuraStyle } from './chat-auras';
import type { ThemeId } from './themes';

// The third `to` is 0.38 of the way from #cceaff to white: 204 + 51 × 0.38 rounds to 223, or df.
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
  // `toBe` asks for the very same object; equal contents wouldn't do.
  expect(chatAuraStyle(aura, theme, isOutgoing)).toBe(style);
});

test('an own classic bubble has no shadow', () => {
  expect(chatAuraStyle('classic', 'gray-blue', true)).not.toHaveProperty('shadow');
});
