import { act, render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { applyLanguage, t } from './language';
import { useLanguage } from './use-language';

function Label() {
  useLanguage();
  return t('Не доставлено');
}

test('a change of language redraws what is on screen at once', () => {
  applyLanguage('ru');
  const { container } = render(<Label />);
  expect(container.textContent).toBe('Не доставлено');
  act(() => applyLanguage('it'));
  expect(container.textContent).toBe('Non consegnato');
});
