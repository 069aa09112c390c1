import { localDateValue } from '@/basics/local-date';
import type { DateChoice } from './date-picker';

let open: HTMLInputElement | undefined;

/** Must run within the press that asked for it, or the browser shows nothing. */
export function openDatePicker({ date, earliest, latest, onPick }: DateChoice): void {
  // Nobody tells when a calendar closes without a choice.
  open?.remove();
  const input = document.createElement('input');
  open = input;
  Object.assign(input, {
    type: 'date',
    min: localDateValue(earliest),
    max: localDateValue(latest),
    value: localDateValue(date),
    tabIndex: -1,
  });
  input.ariaHidden = 'true';
  // The calendar opens where the field is; a window lets nothing outside of it be used.
  input.style.cssText = 'position: absolute; inset: auto 0 0 auto; width: 1px; height: 1px; opacity: 0; border: 0';
  (document.activeElement?.parentElement ?? document.body).append(input);
  input.addEventListener('change', () => {
    // Also a day that was typed and doesn't exist, or the field emptied.
    if (input.value) onPick(new Date(`${input.value}T12:00`));
  });
  input.showPicker();
}
