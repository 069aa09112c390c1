import { localDateValue } from '@/basics/local-date';
import { isApplePhone } from './apple-phone.web';
import type { DateChoice, TimeChoice } from './date-picker';

let open: HTMLInputElement | undefined;

/** Must run within the press that asked for it, or the browser shows nothing. */
export function openDatePicker({ date, earliest, latest, onPick }: DateChoice): void {
  const limits = { min: localDateValue(earliest), max: localDateValue(latest) };
  show({ type: 'date', ...limits, value: localDateValue(date) }, day => onPick(new Date(`${day}T12:00`)));
}

export function openTimePicker({ date, onPick }: TimeChoice): void {
  const day = localDateValue(date);
  show({ type: 'time', value: date.toTimeString().slice(0, 5) }, time => onPick(new Date(`${day}T${time}`)));
}

function show(field: Partial<HTMLInputElement>, onChange: (value: string) => void): void {
  // Nobody tells when it closes without a choice.
  open?.remove();
  const input = document.createElement('input');
  open = input;
  Object.assign(input, field, { tabIndex: -1 });
  input.ariaHidden = 'true';
  // It opens where the field is; a window lets nothing outside of it be used.
  input.style.cssText = 'position: absolute; inset: auto 0 0 auto; width: 1px; height: 1px; opacity: 0; border: 0';
  (document.activeElement?.parentElement ?? document.body).append(input);
  input.addEventListener('change', () => {
    // Also a day that was typed and doesn't exist, or the field emptied.
    if (input.value) onChange(input.value);
  });
  // An iPhone opens it with the focus alone.
  if (isApplePhone()) input.focus();
  input.showPicker();
}
