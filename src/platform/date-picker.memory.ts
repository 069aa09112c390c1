import type { DateChoice } from './date-picker';

/** The calendars that were opened. */
export const openedCalendars: DateChoice[] = [];

export function openDatePicker(choice: DateChoice): void {
  openedCalendars.push(choice);
}
