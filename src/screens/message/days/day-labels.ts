import { within } from '@/basics/within';

/** Equal for two times of one calendar day, by the device's clock. */
export function chatCalendarDay(date: Date): string {
  return `${date.getFullYear()}:${date.getMonth()}:${date.getDate()}`;
}

/** What the names of days depend on. */
export function chatCalendar(time: number, zone: string) {
  const now = new Date(time);
  // By the calendar: a day may have 23 or 25 hours.
  const before = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  const today = chatCalendarDay(now);
  return {
    today,
    yesterday: chatCalendarDay(before),
    year: now.getFullYear(),
    key: `${today}:${now.getTimezoneOffset()}:${zone}`,
  };
}

export function chatCalendarZone(): string {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone ?? '';
  } catch {
    return '';
  }
}

const LONGEST_WAIT_MS = 60_000;

/** When to look at the calendar again: right after midnight, and now and then, because a clock may be set. */
export function chatCalendarDelay(now: number): number {
  const midnight = new Date(now).setHours(24, 0, 0, 0);
  return within(midnight - now + 1, 1, LONGEST_WAIT_MS);
}

export const CHAT_DAY_LABEL_LIMIT = 128;

export type ChatDayLabels = { sameDay(a: number, b: number): boolean; label(time: number): string };

/** Names the days of one chat, as they are called at `now`. */
export function createChatDayLabels(
  now: number,
  locale: string,
  zone: string,
  todayText: string,
  yesterdayText: string,
): ChatDayLabels {
  const { today, yesterday, year } = chatCalendar(now, zone);
  const ofThisYear = new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'long' });
  const ofAnyYear = new Intl.DateTimeFormat(locale, { day: 'numeric', month: 'long', year: 'numeric' });
  const written = new Map<string, string>();
  return {
    sameDay: (a, b) => chatCalendarDay(new Date(a)) === chatCalendarDay(new Date(b)),
    label(time) {
      const date = new Date(time);
      const day = chatCalendarDay(date);
      if (day === today) return todayText;
      if (day === yesterday) return yesterdayText;
      const label = written.get(day) ?? (date.getFullYear() === year ? ofThisYear : ofAnyYear).format(date);
      // The newest use goes last, so that the first is the one to leave.
      written.delete(day);
      written.set(day, label);
      if (written.size > CHAT_DAY_LABEL_LIMIT) written.delete(written.keys().next().value!);
      return label;
    },
  };
}
