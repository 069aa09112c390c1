import type { ReactElement, ReactNode } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { useInsets } from '@/platform/window-frame';
import { ScrollDay } from '@/screens/message/days/scroll-day';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';
import { useGlassOpacity } from '../glass/use-scroll-glass';
import { ChatSearchBar } from '../search/search-bar';
import type { useChatSearch } from '../search/use-chat-search';
import type { VisibilityCandidate } from '../timeline/row-visibility';
import { ChatTailButton } from '../timeline/tail-button';
import { TimelineList, type TimelineListProps } from '../timeline/timeline-list';
import { ChatWallpaperArea } from '../wallpaper/wallpaper-area';
import type { WallpaperScope } from '../wallpaper/wallpaper-store';
import type { ChatFrameState } from './use-chat-frame';

type ChatTimelineProps<Row> = Pick<
  TimelineListProps<Row>,
  'rows' | 'keyOf' | 'draw' | 'empty' | 'beforeOldest' | 'afterNewest' | 'onOldestNear'
> & {
  frame: ChatFrameState;
  search: Pick<ReturnType<typeof useChatSearch>, 'key'>;
  /** What of a row counts as seen by itself: the photos of an album are seen one by one. */
  partsOf: (row: Row, index: number) => VisibilityCandidate[];
  /** How far the newest end is away. */
  onScroll?: (distance: number) => void;
  /** The user began to scroll, or what they set going has come to rest. */
  onUserScroll?: (isScrolling: boolean) => void;
  /** A finger has left the timeline. */
  onTouchEnd: () => void;
};

/** The messages of an open chat, which move its bars. */
export function ChatTimeline<Row extends { time: number }>({
  frame,
  search,
  partsOf,
  onScroll,
  onUserScroll,
  onTouchEnd,
  ...list
}: ChatTimelineProps<Row>) {
  const { top, bottom, visibility, glass, scrollDay } = frame;
  return (
    <View style={styles.timeline} onTouchEnd={onTouchEnd}>
      <TimelineList
        {...list}
        ref={frame.list}
        top={top}
        bottom={bottom}
        hasRoom={search.key !== undefined}
        onRowsSeen={useSteadyHandler((shown: Row[]) => {
          if (shown[0]) scrollDay.onOldestSeen(shown[0].time);
          visibility.candidates(shown.flatMap(partsOf));
        })}
        onNewestSeen={frame.setTailSeen}
        onScroll={useSteadyHandler((distance: number) => {
          onScroll?.(distance);
          glass.onScroll(distance);
          scrollDay.onScroll();
          visibility.refresh();
        })}
        onUserScroll={useSteadyHandler((isScrolling: boolean) => {
          onUserScroll?.(isScrolling);
          glass.onUserScroll(isScrolling);
          scrollDay.onUserScroll(isScrolling);
        })}
      />
    </View>
  );
}

type ChatFrameProps = {
  frame: ChatFrameState;
  scope: WallpaperScope;
  /** The wallpaper of a group, which takes the place of the own one. */
  wallpaper?: string;
  /** Takes another one for the group; nothing when the user may not choose it. */
  onWallpaper?: ((picture: string) => Promise<void>) | undefined;
  timeline: ReactElement;
  header: ReactNode;
  search: ReturnType<typeof useChatSearch>;
  formatDay: (time: number) => string;
  bottom: ReactNode;
  /** Something at the bottom is being used: it doesn't give way to the timeline. */
  isBottomHeld: boolean;
  /** What ends the bottom reaches the edge of the screen. */
  isBottomFull: boolean;
  /** The background can't be held to choose a wallpaper. */
  isCovered: boolean;
  onShowNewest: () => void;
  /** Goes up to a message that came in there unseen, while there is one. */
  onShowMissed?: (() => void) | undefined;
  /** The windows over the chat. */
  children: ReactNode;
};

/** An open chat: its messages behind two bars, on its wallpaper. */
export function ChatFrame({
  frame,
  scope,
  wallpaper,
  onWallpaper,
  timeline,
  header,
  search,
  formatDay,
  bottom,
  isBottomHeld,
  isBottomFull,
  isCovered,
  onShowNewest,
  onShowMissed,
  children,
}: ChatFrameProps) {
  const { glass, scrollDay } = frame;
  const isBottomHidden = glass.isBottomHidden && !isBottomHeld;
  const headerOpacity = useGlassOpacity(glass.isActive);
  const bottomOpacity = useGlassOpacity(isBottomHidden);
  const insets = useInsets();
  const viewport = useComposerViewport();
  return (
    <View
      ref={viewport.ref}
      onLayout={viewport.onLayout}
      // The app ends below the status bar; a chat shines through it.
      style={[styles.chat, { marginTop: -insets.top, backgroundColor: colors.background }, viewport.style]}
    >
      <ChatWallpaperArea
        scope={scope}
        shared={wallpaper}
        canEdit={wallpaper === undefined || onWallpaper !== undefined}
        onChanged={onWallpaper}
        backdrop={timeline}
        topCoverHeight={frame.top}
        topCoverOpacity={headerOpacity}
        blocked={isCovered}
      >
        <View style={styles.overlay}>
          <Animated.View
            onLayout={frame.onTopLayout}
            aria-hidden={glass.isActive}
            style={[
              styles.top,
              {
                paddingTop: insets.top + chatUiSize(4),
                opacity: headerOpacity,
                backgroundColor: `${colors.surface}c7`,
              },
              glass.isActive && styles.untouchable,
            ]}
          >
            {header}
            {search.open && (
              <ChatSearchBar
                query={search.query}
                count={search.matches.length}
                index={search.index}
                onChange={search.change}
                onMove={search.move}
                onSubmit={search.submit}
                onClose={search.close}
              />
            )}
          </Animated.View>
          <View ref={frame.viewport} collapsable={false} style={styles.viewport}>
            <ScrollDay time={scrollDay.time} formatDay={formatDay} top={chatUiSize(6)} />
            {!frame.isTailSeen && <ChatTailButton top={chatUiSize(34)} onPress={onShowNewest} />}
            {frame.isTailSeen && onShowMissed && <ChatTailButton isUp top={chatUiSize(34)} onPress={onShowMissed} />}
          </View>
          <Animated.View
            onLayout={frame.onBottomLayout}
            aria-hidden={isBottomHidden}
            style={[styles.bottom, { opacity: bottomOpacity }, isBottomHidden && styles.untouchable]}
          >
            {bottom}
            <View
              style={
                isBottomFull
                  ? { height: insets.bottom, backgroundColor: colors.surface }
                  : { height: insets.bottom + chatUiSize(10) }
              }
            />
          </Animated.View>
        </View>
      </ChatWallpaperArea>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  chat: { flex: 1, minHeight: 0 },
  timeline: { flex: 1, minHeight: 0 },
  overlay: { position: 'absolute', inset: 0, pointerEvents: 'box-none' },
  top: { paddingBottom: chatUiSize(2) },
  untouchable: { pointerEvents: 'none' },
  viewport: { flex: 1, minHeight: 0, pointerEvents: 'box-none' },
  bottom: { pointerEvents: 'box-none' },
});
