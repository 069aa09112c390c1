/*
 * Checks that the hook gives up the chosen target once it is missing from the list, as the choice
 * is looked up among the current targets.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { type ForwardTarget, useChosenTarget } from './forward-targets';

test('a contact who goes is chosen no more', () => {
  const clara: ForwardTarget = { kind: 'peer', id: 'c', name: 'Clara' };
  const { result, rerender } = renderHook(useChosenTarget, { initialProps: [clara] });
  act(() => result.current[1](clara));
  expect(result.current[0]).toBe(clara);
  rerender([]);
  expect(result.current[0]).toBeUndefined();
});
