import { type RefObject, useLayoutEffect, useRef } from 'react';
import { type AnyMessage, keyInChat } from '@/model/messages/message-records';
import type { RowPlace, TimelineListHandle } from './timeline-list';

/** Whoever chooses a message from its menu still has it before their eyes when all albums unfold for that. */
export function useChosenRow(
  list: RefObject<TimelineListHandle | null>,
  menu: AnyMessage | undefined,
  isSelecting: boolean,
): void {
  const place = useRef<RowPlace>(undefined);
  const pressed = menu && keyInChat(menu);
  useLayoutEffect(() => {
    if (pressed) place.current = list.current?.placeOf(pressed);
  }, [list, pressed]);
  useLayoutEffect(() => {
    const chosen = place.current;
    if (!isSelecting || !chosen) return;
    list.current?.showRow(chosen.key, chosen);
    return () => list.current?.goBack(chosen);
  }, [list, isSelecting]);
}
