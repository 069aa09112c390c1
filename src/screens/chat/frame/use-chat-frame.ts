import { useRef, useState } from 'react';
import type { View } from 'react-native';
import { useScrollDay } from '@/screens/message/days/scroll-day';
import { useBarHeight } from '../glass/glass-layout';
import { useChatScrollGlass } from '../glass/use-scroll-glass';
import type { TimelineListHandle } from '../timeline/timeline-list';
import { useRowVisibility } from '../timeline/use-row-visibility';

type ChatFrameOptions = {
  /** The app is in front, and nothing covers the chat. */
  isVisible: boolean;
  /** The bars stay while something is searched. */
  isSearching: boolean;
  /** What is on screen counts as seen. */
  canSee: boolean;
};

const nobodySeen: ReadonlySet<string> = new Set();

/** What the bars of an open chat and its timeline know of each other. */
export function useChatFrame({ isVisible, isSearching, canSee }: ChatFrameOptions) {
  const list = useRef<TimelineListHandle>(null);
  const viewport = useRef<View>(null);
  const [top, onTopLayout] = useBarHeight('top');
  const [bottom, onBottomLayout] = useBarHeight('bottom');
  const [isTailSeen, setTailSeen] = useState(true);
  const [seen, setSeen] = useState(nobodySeen);
  return {
    list,
    viewport,
    top,
    bottom,
    onTopLayout,
    onBottomLayout,
    visibility: useRowVisibility({
      isEnabled: canSee,
      viewport,
      onVisible: shown => setSeen(shown.length ? new Set(shown.map(({ key }) => key)) : nobodySeen),
      top,
      bottom,
    }),
    /** The messages that the user really sees, by their keys. */
    seen,
    glass: useChatScrollGlass(isVisible && !isSearching),
    scrollDay: useScrollDay(isVisible),
    isTailSeen,
    setTailSeen,
  };
}
