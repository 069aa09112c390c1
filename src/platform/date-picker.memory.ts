import type { DateChoice, TimeChoice } from './date-picker';

/** The calendars and clocks that were opened. */
export const openedCalendars: (DateChoice | TimeChoice)[] = [];

export function openDatePicker(choice: DateChoice): void {
  openedCalendars.push(choice);
}

export function openTimePicker(choice: TimeChoice): void {
  openedCalendars.push(choice);
}
