const STORED = /^(\d{4})-(\d\d)-(\d\d)$/;
const TYPED = /^(\d\d)\.(\d\d)\.(\d{4})$/;

/** Puts the dots into a date while it is typed, as in 12.03.1990. */
export function maskDateInput(text: string): string {
  const digits = text.replace(/[^0-9]/g, '');
  return [digits.slice(0, 2), digits.slice(2, 4), digits.slice(4, 8)].filter(Boolean).join('.');
}

/** A whole date as it is stored, as 1990-03-12; what isn't one yet stays as it was typed. */
export function dateInputValue(text: string): string {
  return text.replace(TYPED, '$3-$2-$1');
}

/** A stored or unfinished date as it is typed. */
export function dateInputText(value: string): string {
  return STORED.test(value) ? value.replace(STORED, '$3.$2.$1') : maskDateInput(value);
}
