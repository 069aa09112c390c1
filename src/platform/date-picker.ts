import { DateTimePickerAndroid } from '@react-native-community/datetimepicker';

export type DateChoice = {
  /** The day that is shown first. */
  date: Date;
  earliest: Date;
  latest: Date;
  /** Gets a time on the chosen day. It isn't called when people choose none. */
  onPick: (date: Date) => void;
};

/** Opens the system's calendar. */
export function openDatePicker({ date, earliest, latest, onPick }: DateChoice): void {
  DateTimePickerAndroid.open({
    mode: 'date',
    display: 'calendar',
    value: date,
    minimumDate: earliest,
    maximumDate: latest,
    onValueChange: (_, chosen) => onPick(chosen),
  });
}

export type TimeChoice = Pick<DateChoice, 'date' | 'onPick'>;

/** Opens the system's clock. It gives the same day at the chosen time. */
export function openTimePicker({ date, onPick }: TimeChoice): void {
  DateTimePickerAndroid.open({ mode: 'time', value: date, onValueChange: (_, chosen) => onPick(chosen) });
}
