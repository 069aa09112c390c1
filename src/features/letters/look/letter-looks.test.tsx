/*
 * Checks how titles are sized, how home cards are numbered, how often the countdown draws, and how
 * a waiting card behaves when disabled. The real `react-native` parts are wrapped so that each
 * draw of a view, text or image adds to one shared counter. Only the countdown test reads that
 * counter, and it sets it back before each step.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ComponentType } from 'react';
import { Text } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sharedTime } from '@/basics/shared-time';
import { applyLanguage } from '@/core/i18n/language';
import { letter, peer } from '@/model/letters/letters.fixture';
import { socialEyebrow, socialHomeCards } from './home-cards';
import { JointCountdown } from './joint/countdown';
import { JointWaitingCard } from './joint/waiting-card';
import { coverSize, envelopeCoverFontSize } from './title-size';

/**
 * Vitest moves `vi.mock` above the imports, so the counter must be hoisted too, or the factory
 * could reach it before it exists.
 */
const drawn = vi.hoisted(() => ({ count: 0 }));
vi.mock('react-native', async load => {
  const native = await load<Record<string, unknown>>();
  const counted = (name: string) => {
    const Original = native[name] as ComponentType<object>;
    return (props: object) => {
      drawn.count++;
      return <Original {...props} />;
    };
  };
  // Wrapped once for the whole module. Wrapping anew at each draw would give React a new component
  // type and mount everything again.
  return { ...native, View: counted('View'), Text: counted('Text'), Image: counted('Image') };
});

// The expected texts below are Russian, so the language must be set before anything is drawn.
beforeEach(() => applyLanguage('ru'));
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// After the name come the title, the width, the largest size, then the results of
// `envelopeCoverFontSize` and `coverSize`. Forty letters in 152 would fit only at 3, so the cover
// stops at 14, or at 12 where that is the largest allowed.
test.each([
  ['the longest word fits into a line', 'Привет', 197, 36, 32, 32],
  ['a word too long for that is broken before it can’t be read', 'ы'.repeat(40), 152, 28, 3, 14],
  ['a sign of two units is one letter', '🎁🎁', 60, 36, 30, 30],
  ['a small title stays small', 'ы'.repeat(40), 152, 12, 3, 12],
  ['nothing has a size too', '  ', 20, 36, 20, 20],
])('%s', (_, title, width, max, fitting, size) => {
  expect(envelopeCoverFontSize(title, width, max)).toBe(fitting);
  expect(coverSize(title, width, max)).toBe(size);
});

// The place counts from 0 and the number from 1, with two digits: 0 gives 01 and 9 gives 10.
test('cards are numbered as they stand', () => {
  const [support, together] = socialHomeCards;
  expect([socialEyebrow(support!, 0), socialEyebrow(together!, 1), socialEyebrow(together!, 9)]).toEqual([
    '01 · ПОДДЕРЖАТЬ',
    '02 · РАЗДЕЛИТЬ МОМЕНТ',
    '10 · РАЗДЕЛИТЬ МОМЕНТ',
  ]);
});

test('a second of the countdown draws its number alone, until the letter opens', () => {
  // Needed before the render, since the countdown sets its first timer as it mounts.
  vi.useFakeTimers();
  render(<JointCountdown lookId="j4" openAt={sharedTime() + 2400} label="…" />);
  const seconds = screen.getByTestId('together-countdown');
  expect(seconds.textContent).toBe('3');
  for (const [wait, number] of [
    [400, '2'],
    [1000, '1'],
    [1000, '◇'],
  ] as const) {
    // Cleared so that the first draw of the whole panel, or the step before, does not count.
    drawn.count = 0;
    act(() => void vi.advanceTimersByTime(wait));
    expect([seconds.textContent, drawn.count]).toEqual([number, 1]);
  }
  // Proves that the countdown stops by itself at zero, while it is still mounted.
  expect(vi.getTimerCount()).toBe(0);
});

test('a waiting letter says who it is from, and rests while letters are being chosen', () => {
  const onOpen = vi.fn();
  const gift = letter('1', { mode: 'together', from: 'peer', peer });
  const card = (disabled: boolean) => (
    <JointWaitingCard
      lookId="j3"
      letter={gift}
      width={328}
      peer="Anna"
      status="Ждёт"
      scale={1}
      onOpen={onOpen}
      onLongPress={() => {}}
      actions={<Text>···</Text>}
      disabled={disabled}
    />
  );
  const { rerender } = render(card(false));
  const face = screen.getByRole('button', { name: 'For you, Отправитель: Anna, Ждёт' });
  fireEvent.click(face);
  rerender(card(true));
  fireEvent.click(face);
  // Two clicks, one call: the second fell on the disabled card.
  expect(onOpen).toHaveBeenCalledOnce();
  expect(screen.queryByText('···')).toBeNull();
});
