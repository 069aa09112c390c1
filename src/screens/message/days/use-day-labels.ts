import { useEffect, useMemo, useState } from 'react';
import { language, locale, t } from '@/core/i18n/language';
import { appState } from '@/platform/app-state';
import {
  type ChatDayLabels,
  chatCalendar,
  chatCalendarDelay,
  chatCalendarZone,
  createChatDayLabels,
} from './day-labels';

const calendarKey = () => chatCalendar(Date.now(), chatCalendarZone()).key;

/** The names of the days in an open chat; another record once midnight, a journey or another language has changed them. */
export function useChatDayLabels(): ChatDayLabels {
  const currentLanguage = language();
  const [key, setKey] = useState(calendarKey);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      clearTimeout(timer);
      if (appState.current !== 'active') return;
      setKey(calendarKey());
      timer = setTimeout(look, chatCalendarDelay(Date.now()));
    };
    look();
    const stop = appState.watch(look);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both change what the names are
  return useMemo(
    () => createChatDayLabels(Date.now(), locale(), chatCalendarZone(), t('Сегодня'), t('Вчера')),
    [key, currentLanguage],
  );
}
