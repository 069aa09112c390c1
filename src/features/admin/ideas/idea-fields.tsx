/*
 * Form fields whose value isn't a plain text: numbers, lists and moments. The number and list
 * fields keep the typed text in their own state and pass on what they can read from it, whereas
 * the date field has no state and shows `value` directly. Data goes one way in the first two: a
 * `value` changed from outside doesn't reach the text until the field is mounted again.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { openDatePicker, openTimePicker } from '@/platform/date-picker';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { AdminField } from '../form/fields';

/* They keep what was typed as it is: else nobody could write “12,” on the way to “12,5”. */

type NumberFieldProps = { label: string; value: number | null; onChange: (value: number | null) => void };

/** A text that is no number leaves the last one. */
export function NumberField({ label, value, onChange }: NumberFieldProps) {
  // `value` counts only at mounting; afterwards the text leads.
  const [text, setText] = useState(value === null ? '' : String(value));
  const change = (next: string) => {
    setText(next);
    // An empty or blank text means null. The first comma becomes a point: "12," is read as 12 and
    // "12,5" as 12.5, while "12,5 or so" gives NaN, is not passed on, and leaves 12.5 in place.
    const number = next.trim() === '' ? null : Number(next.replace(',', '.'));
    if (number === null || Number.isFinite(number)) onChange(number);
  };
  return <AdminField label={label} value={text} numeric onChange={change} />;
}

type ListFieldProps = { label: string; value: readonly string[]; onChange: (value: string[]) => void };

/** Several short texts with commas between them. */
export function ListField({ label, value, onChange }: ListFieldProps) {
  const [text, setText] = useState(value.join(', '));
  const change = (next: string) => {
    setText(next);
    // Blank parts become [] and vanish in the flattening, so "de, fr," gives ['de', 'fr'].
    // Duplicates stay.
    onChange(next.split(',').flatMap(part => part.trim() || []));
  };
  return <AdminField label={label} value={text} limit={2400} onChange={change} />;
}

const formatTime = dateWriter({ dateStyle: 'medium', timeStyle: 'short' });
/**
 * Months count from 0, so this runs from 1 January 2000 to 31 December 2099, in local time.
 */
const CENTURY = { earliest: new Date(2000, 0, 1), latest: new Date(2099, 11, 31) };

type DateFieldProps = { label: string; value: number | null; onChange: (time: number | null) => void };

/** A moment in the device's time zone, or none. */
export function DateField({ label, value, onChange }: DateFieldProps) {
  // With no value yet, the current moment is stored as soon as a picker opens, and the picker
  // starts from it.
  const begin = () => {
    const date = new Date(value ?? sharedTime());
    if (value === null) onChange(date.getTime());
    return date;
  };
  const pickDay = () => {
    const date = begin();
    const onPick = (day: Date) => {
      // Only the day is taken from the picker. With 3 May 14:30 set, picking 1 June gives 1 June
      // 14:30; seconds are dropped.
      const time = [date.getHours(), date.getMinutes()] as const;
      onChange(new Date(day.getFullYear(), day.getMonth(), day.getDate(), ...time).getTime());
    };
    openDatePicker({ date, ...CENTURY, onPick });
  };
  return (
    <View style={{ gap: uiSize(8) }}>
      <SectionText style={g.small}>{`${t(label)}: ${value === null ? '—' : formatTime(value)}`}</SectionText>
      <View style={[g.row, { flexWrap: 'wrap' }]}>
        <Button secondary compact label={`${t(label)}: ${t('Дата')}`} onPress={pickDay}>
          {t('Дата')}
        </Button>
        <Button
          secondary
          compact
          label={`${t(label)}: ${t('Время')}`}
          onPress={() => openTimePicker({ date: begin(), onPick: date => onChange(date.getTime()) })}
        >
          {t('Время')}
        </Button>
        <Button secondary compact label={`${t(label)}: ${t('Убрать')}`} onPress={() => onChange(null)}>
          {t('Убрать')}
        </Button>
      </View>
    </View>
  );
}
