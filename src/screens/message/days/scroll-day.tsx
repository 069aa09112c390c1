import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { chatCalendarDay } from './day-labels';

const SHOWN_MS = 750;

export const styles = StyleSheet.create({
  /** Of every name of a day, between rows and over them. */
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

/** The day that the user has reached, shown over the timeline while a finger moves it and a moment longer. */
export function useScrollDay(isEnabled: boolean) {
  const [time, setTime] = useState<number>();
  const [isVisible, setVisible] = useState(false);
  const hide = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isByHand = useRef(false);
  useEffect(() => {
    if (!isEnabled) setVisible(false);
    return () => clearTimeout(hide.current);
  }, [isEnabled]);
  const show = useSteadyHandler(() => {
    if (!isByHand.current || !isEnabled) return;
    setVisible(true);
    clearTimeout(hide.current);
    hide.current = setTimeout(() => setVisible(false), SHOWN_MS);
  });
  const onUserScroll = useSteadyHandler((isScrolling: boolean) => {
    isByHand.current = isScrolling;
  });
  const onOldestSeen = useSteadyHandler((next: number) => {
    if (time === undefined || !isSameDay(time, next)) setTime(next);
  });
  return { time: isVisible && isEnabled ? time : undefined, onUserScroll, onScroll: show, onOldestSeen };
}

const isSameDay = (one: number, other: number) => chatCalendarDay(new Date(one)) === chatCalendarDay(new Date(other));

type ScrollDayProps = { time: number | undefined; formatDay: (time: number) => string; top: number };

export function ScrollDay({ time, formatDay, top }: ScrollDayProps) {
  if (time === undefined) return null;
  return (
    <View style={[styles.band, { top }]}>
      <SectionText style={[styles.dayChip, styles.floating]}>{formatDay(time)}</SectionText>
    </View>
  );
}
