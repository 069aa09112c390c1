/*
 * Checks that a chosen contact chip is exposed as a checked checkbox, and a chosen person row as a
 * pressed button.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { PersonRow } from '@/screens/actions/shared/person-row';
import { TogetherRecipientChoices } from './recipient-choices';
import type { TogetherSource } from './sources';

test('whoever hears a page in a browser hears which people are chosen', () => {
  const choices = ['Anna', 'Boris'].map(name => ({ id: name, name, chat: {}, participants: [], writable: true }));
  render(
    <>
      <TogetherRecipientChoices
        choices={choices as unknown as TogetherSource[]}
        selected={['Boris']}
        onChange={() => {}}
      />
      <PersonRow label="Clara" name="Clara" photo="" isChosen disabled={false} onPress={() => {}} />
    </>,
  );
  // Anna's box is unchecked and drops out, so the list must hold exactly one. `stringContaining`
  // leaves room for the check mark after the name.
  expect(screen.getAllByRole('checkbox', { checked: true }).map(box => box.textContent)).toEqual([
    expect.stringContaining('Boris'),
  ]);
  // `getByRole` throws when nothing matches, which makes this an assertion without `expect`.
  screen.getByRole('button', { name: 'Clara', pressed: true });
});
