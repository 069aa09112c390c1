/*
 * Keeps and draws the day label that floats over a chat while it is scrolled by hand. The timeline
 * reports what it sees and how it moves to the object from `useScrollDay`; that object puts a time
 * into a watched record, and `ScrollDay` draws the record. The reported time is remembered even
 * while nothing is shown, so the first scroll by hand has a day to show.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { createKeptRecord, usePart, type WatchedRecord } from '@/basics/use-part';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { chatCalendarDay } from './day-labels';

const SHOWN_MS = 750;

export const styles = StyleSheet.create({
  /** How the name of a day looks, between the rows and over them. */
  dayChip: {
    alignSelf: 'center',
    paddingHorizontal: chatUiSize(11),
    paddingVertical: chatUiSize(4),
    borderRadius: chatUiSize(12),
    overflow: 'hidden',
    fontSize: chatUiSize(12),
    fontWeight: '600',
    color: '#28455e',
    backgroundColor: '#fffffff0',
  },
  band: { position: 'absolute', left: 0, right: 0, zIndex: 5, alignItems: 'center', pointerEvents: 'none' },
  floating: { boxShadow: '0 2px 8px rgba(20,45,66,0.2)' },
});

/**
 * The day that the user has reached, shown over the timeline while a finger moves it and a moment longer. Only `ScrollDay`
 * is drawn for it.
 */
export function useScrollDay(isEnabled: boolean) {
  // The function itself is passed, so it runs for the first render and the same object stays for
  // the life of the component.
  const [day] = useState(createScrollDay);
  useEffect(() => {
    day.enable(isEnabled);
    // Also runs on unmount, so no timer is left to fire afterwards.
    return () => day.enable(false);
  }, [day, isEnabled]);
  return day;
}

function createScrollDay() {
  const shown = createKeptRecord<number | undefined>(undefined);
  let oldest: number | undefined;
  let isEnabled = false;
  let isByHand = false;
  let rest: ReturnType<typeof setTimeout> | undefined;
  const show = (time: number | undefined) => {
    // An unchanged time wakes no watcher, however many scroll events come.
    if (time === shown.current()) return;
    shown.put(time);
    shown.notify();
  };
  return {
    shown: shown as WatchedRecord<number | undefined>,
    enable(next: boolean) {
      isEnabled = next;
      if (next) return;
      clearTimeout(rest);
      show(undefined);
    },
    onUserScroll(isScrolling: boolean) {
      // Letting go doesn't hide the label; the timer does.
      isByHand = isScrolling;
    },
    onScroll() {
      // Movement that no finger caused, such as a jump to a message, shows no day.
      if (!isByHand || !isEnabled) return;
      show(oldest);
      clearTimeout(rest);
      // Each event starts the wait anew: after events at 0 and 300 ms the label goes at 1050 ms.
      rest = setTimeout(show, SHOWN_MS, undefined);
    },
    onOldestSeen(time: number) {
      // Within one day the first time is kept, so the record changes just when the day does.
      if (oldest !== undefined && isSameDay(oldest, time)) return;
      oldest = time;
      // A visible label follows to the new day at once, without a longer wait; a hidden one stays
      // hidden.
      if (shown.current() !== undefined) show(time);
    },
  };
}

const isSameDay = (one: number, other: number) => chatCalendarDay(new Date(one)) === chatCalendarDay(new Date(other));

type ScrollDayProps = { day: WatchedRecord<number | undefined>; formatDay: (time: number) => string; top: number };

export function ScrollDay({ day, formatDay, top }: ScrollDayProps) {
  const time = usePart(day, shown => shown);
  if (time === undefined) return null;
  return (
    <View style={[styles.band, { top }]}>
      <SectionText style={[styles.dayChip, styles.floating]}>{formatDay(time)}</SectionText>
    </View>
  );
}
