/*
 * Follows typed text through the mask, into the stored form and back, for unfinished, whole,
 * overlong and empty dates.
 */
import { expect, test } from 'vitest';
import { dateInputText, dateInputValue, maskDateInput } from './date-text';

test.each([
  ['1', '1', '1'],
  ['123', '12.3', '12.3'],
  ['12.03.19', '12.03.19', '12.03.19'],
  ['12031990 55', '12.03.1990', '1990-03-12'],
  ['', '', ''],
])('of "%s" the field shows "%s", and the value is "%s"', (typed, shown, value) => {
  expect(maskDateInput(typed)).toBe(shown);
  expect(dateInputValue(shown)).toBe(value);
  expect(dateInputText(value)).toBe(shown);
});
