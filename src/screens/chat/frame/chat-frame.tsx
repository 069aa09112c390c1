/*
 * Draws an open chat from two components that share one `view`. `ChatTimeline` lays out the list
 * of messages and reports its scrolling and the rows in view to `view.frame` and the tools.
 * `ChatFrame` puts that timeline under an overlay of a top bar, a free middle and a bottom bar.
 * The bars hand their layout to `view.frame`, from which the timeline takes `top` and `bottom`,
 * and the glass that hears of the scrolling gives its state to both bars. So both components need
 * the same `view`.
 */
import { type ComponentProps, type ReactElement, type ReactNode, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import type { AnyMessage } from '@/model/messages/message-records';
import { useInsets } from '@/platform/window-frame';
import { MessageSelectionToolbar } from '@/screens/actions/shared/selection-toolbar';
import { ConversationVoicePlaybackProvider } from '@/screens/media/playback/voice-provider';
import { QuotedChatContext } from '@/screens/message/bubble/quoted-message';
import { CanOpenTools, ToolMessageContext } from '@/screens/message/bubble/tool-message';
import { ScrollDay } from '@/screens/message/days/scroll-day';
import { ChatMediaGallery } from '@/screens/message/media/chat-gallery';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { EnvelopeViewport } from '@/ui/theme/envelope-viewport';
import { colors } from '@/ui/theme/themed-styles';
import { ChatAttachmentSheet } from '../composer/attachment-sheet';
import { ChatComposer } from '../composer/chat-composer';
import { AboveBottom } from '../glass/above-bottom';
import { GivingWay } from '../glass/giving-way';
import { ChatSearchBar } from '../search/search-bar';
import { type ChatRow, kindOfRow } from '../timeline/chat-rows';
import type { VisibilityCandidate } from '../timeline/row-visibility';
import { ChatTailButton } from '../timeline/tail-button';
import { TimelineList, type TimelineListProps } from '../timeline/timeline-list';
import { ChatWallpaperArea } from '../wallpaper/wallpaper-area';
import type { WallpaperScope } from '../wallpaper/wallpaper-store';
import type { ChatView } from './use-chat-view';

/**
 * The picked properties pass through to the list untouched. Those that `ChatTimeline` sets itself,
 * such as `kindOf`, `top` and `bottom`, are left out, so a caller can't give them.
 */
type ChatTimelineProps<Message extends AnyMessage, Row> = Pick<
  TimelineListProps<Row>,
  'rows' | 'keyOf' | 'draw' | 'empty' | 'beforeOldest' | 'afterNewest' | 'onOldestNear'
> & {
  view: ChatView<Message>;
  /** What of a row counts as seen by itself: the photos of an album are seen one by one. */
  partsOf: (row: Row, index: number) => VisibilityCandidate[];
  /** How far the newest end is away. */
  onScroll?: (distance: number) => void;
  /** The user began to scroll, or what they set going has come to rest. */
  onUserScroll?: (isScrolling: boolean) => void;
  /** Has the media of the messages. Without it they come from what is stored of the chat with `peerKey`. */
  source: OpenChat | undefined;
  peerKey?: string;
  authorName: (message: AnyMessage) => string;
};

/** The messages of an open chat, which move its bars. */
export function ChatTimeline<Message extends AnyMessage, Row extends ChatRow<Message, unknown>>({
  view,
  partsOf,
  onScroll,
  onUserScroll,
  source,
  peerKey,
  authorName,
  ...list
}: ChatTimelineProps<Message, Row>) {
  // Hooks are also called further down, amid the properties of the list. The elements around them
  // must not become conditional, or the order of hooks would differ between renders.
  const { messages, actions, tools } = view;
  const { top, bottom, visibility, glass, scrollDay, viewport } = view.frame;
  // A context value: a new object in each render would redraw all that read it, so it changes only
  // with the viewport or `isFree`.
  const envelopes = useMemo(() => ({ ref: viewport, enabled: view.isFree, covers: 0 }), [viewport, view.isFree]);
  return (
    <EnvelopeViewport value={envelopes}>
      <ConversationVoicePlaybackProvider
        messages={messages}
        enabled={view.canPlay}
        isRecording={view.composer.isVoiceBusy}
      >
        <ChatMediaGallery
          messages={messages}
          author={authorName}
          source={source}
          peerKey={peerKey}
          onForward={message => actions.forwarding.beginForward([message])}
          onDelete={message => actions.deletion.beginDelete([message as Message])}
        >
          <View style={styles.timeline} onTouchEnd={view.composer.putAway}>
            <AboveBottom glass={glass.state} bottom={bottom} isHeld={view.isBottomHeld}>
              <TimelineList
                {...list}
                kindOf={kindOfRow}
                ref={view.frame.list}
                top={top}
                bottom={bottom}
                hasRoom={view.search.key !== undefined}
                onRowsSeen={useSteadyHandler((shown: Row[]) => {
                  // The first of the shown rows is taken as the oldest. There may be none, and
                  // then the day stays as it was.
                  if (shown[0]) scrollDay.onOldestSeen(shown[0].time);
                  // `flatMap` counts within `shown`, so the index that `partsOf` gets here is the
                  // place among the rows in view, not among all rows.
                  visibility.candidates(shown.flatMap(partsOf));
                  // Turns rows into messages: an event gives none, an album all of its own,
                  // another row its single one. An event, an album of three and a plain message
                  // make four.
                  tools.onShown(shown.flatMap(row => (row.kind === 'event' ? [] : (row.album ?? [row.message]))));
                })}
                onPlaced={visibility.refresh}
                onNewestSeen={view.frame.setTailSeen}
                onScroll={useSteadyHandler((distance: number) => {
                  // The caller's own handler hears of it before the bars and the day do.
                  onScroll?.(distance);
                  glass.onScroll(distance);
                  scrollDay.onScroll();
                  // Scrolling changes what is in view even where the set of shown rows stays the
                  // same, so the candidates are looked at again.
                  visibility.refresh();
                })}
                onUserScroll={useSteadyHandler((isScrolling: boolean) => {
                  onUserScroll?.(isScrolling);
                  glass.onUserScroll(isScrolling);
                  scrollDay.onUserScroll(isScrolling);
                })}
              />
            </AboveBottom>
          </View>
        </ChatMediaGallery>
      </ConversationVoicePlaybackProvider>
    </EnvelopeViewport>
  );
}

/**
 * What is picked here isn't read by the frame: it travels in `writing` to the composer. A further
 * property of the composer has to be added to this list to get there.
 */
type ChatFrameProps<Message extends AnyMessage> = Pick<
  ComponentProps<typeof ChatComposer>,
  'placeholder' | 'hasReels' | 'explainsActions'
> & {
  view: ChatView<Message>;
  /**
   * Goes to the wallpaper area with the two below. Editing is possible where no `wallpaper` is
   * given, or where `onWallpaper` comes with it; a group's picture without that handler can only
   * be looked at.
   */
  scope: WallpaperScope;
  /** The wallpaper of a group, which takes the place of the own one. */
  wallpaper?: string;
  /** Takes another one for the group; nothing when the user may not choose it. */
  onWallpaper?: ((picture: string) => Promise<void>) | undefined;
  header: ReactNode;
  /**
   * Drawn as the backdrop of the wallpaper area, beneath the overlay with the bars. It is a
   * finished element, so the frame can't pass it anything but the context around it.
   */
  timeline: ReactElement;
  formatDay: (time: number) => string;
  /** Stand above the composer. */
  notices: ReactNode;
  /** Goes up to a message that came in there unseen, while there is one. */
  onShowMissed?: (() => void) | undefined;
  /** Cards of contacts can be sent. */
  hasContacts: boolean;
  /** The windows over the chat. */
  children: ReactNode;
};

/** An open chat: its messages behind two bars, on its wallpaper, and what lies over it. */
export function ChatFrame<Message extends AnyMessage>({
  view,
  scope,
  wallpaper,
  onWallpaper,
  header,
  timeline,
  formatDay,
  notices,
  onShowMissed,
  hasContacts,
  children,
  ...writing
}: ChatFrameProps<Message>) {
  // `frame.isTailSeen` chooses between two buttons that stand in the same place. While the newest
  // end is out of sight, the one leading down to it is shown; only once it is seen can the one for
  // missed messages appear. They must stay exclusive, or they would overlap.
  const { chat, frame, search, composer, actions, tools, showNewest } = view;
  const { replies } = actions;
  const { reply } = replies;
  // Puts the toolbar in the place of the composer, which is unmounted meanwhile. As with open
  // emoji, the strip below then takes the colour of a surface.
  const isSelecting = actions.selection.isOpen;
  const { glass, scrollDay } = frame;
  // The top inset is used twice, and both uses belong together: the chat is pulled up by it, and
  // the top bar adds it again as padding. With an inset of 24 the chat starts 24 higher, and the
  // header still begins below the status bar. At the bottom, an inset of 34 gives a strip of 34
  // under the toolbar or the emoji, and 34 plus a scaled 10 under the plain composer.
  const insets = useInsets();
  // Belongs to the outermost view and shapes the whole chat. `frame.viewport` is another one: the
  // free stretch between the bars.
  const viewport = useComposerViewport();
  // Wrapped around the timeline, the composer and the windows one by one, since they stand in
  // different places of the tree. The header, the notices and the attachment sheet get no quotes
  // from here.
  const withQuotes = (part: ReactNode) => (
    <QuotedChatContext.Provider value={view.quotes}>{part}</QuotedChatContext.Provider>
  );
  return (
    <ToolMessageContext.Provider value={tools.messageOf}>
      <CanOpenTools.Provider value={tools.canOpen}>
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
            backdrop={withQuotes(timeline)}
            topCoverHeight={frame.top}
            glass={glass.state}
            blocked={view.isCovered}
          >
            <View style={styles.overlay}>
              <GivingWay
                glass={glass.state}
                when="isActive"
                onLayout={frame.onTopLayout}
                style={[styles.top, { paddingTop: insets.top + chatUiSize(4), backgroundColor: `${colors.surface}c7` }]}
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
                {tools.banners}
              </GivingWay>
              <View ref={frame.viewport} collapsable={false} style={styles.viewport}>
                <ScrollDay day={scrollDay.shown} formatDay={formatDay} top={chatUiSize(6)} />
                {!frame.isTailSeen && <ChatTailButton top={chatUiSize(34)} onPress={() => showNewest(true)} />}
                {frame.isTailSeen && onShowMissed && (
                  <ChatTailButton isUp top={chatUiSize(34)} onPress={onShowMissed} />
                )}
              </View>
              <GivingWay
                glass={glass.state}
                when="isBottomHidden"
                isHeld={view.isBottomHeld}
                onLayout={frame.onBottomLayout}
                style={styles.bottom}
              >
                {!composer.isVoiceBusy && tools.strips}
                {notices}
                {isSelecting ? (
                  <MessageSelectionToolbar actions={actions} />
                ) : (
                  withQuotes(
                    <ChatComposer
                      {...writing}
                      composer={composer}
                      canWrite={view.canWrite}
                      reply={reply}
                      replyAuthor={reply ? view.nameOf(reply.author) : ''}
                      onCancelReply={() => replies.setReply(undefined)}
                      onFocus={view.showAnswered}
                    />,
                  )
                )}
                {/* What ends the bottom reaches the edge of the screen. */}
                <View
                  style={
                    composer.isEmojiOpen || isSelecting
                      ? { height: insets.bottom, backgroundColor: colors.surface }
                      : { height: insets.bottom + chatUiSize(10) }
                  }
                />
              </GivingWay>
            </View>
          </ChatWallpaperArea>
          {withQuotes(children)}
          {tools.window}
          {composer.attaching && chat && (
            <ChatAttachmentSheet
              isReel={composer.attaching === 'reel'}
              chat={chat}
              hasContacts={hasContacts}
              more={tools.composerRows}
              replies={replies}
              onQueued={() => showNewest(true)}
              onClose={() => composer.attach()}
            />
          )}
        </View>
      </CanOpenTools.Provider>
    </ToolMessageContext.Provider>
  );
}

/**
 * The overlay covers the whole timeline. With `box-none` it takes no touches itself, while its
 * children still do; without it the messages below could be neither scrolled nor pressed. The
 * middle and the bottom bar need the same for their empty parts. `minHeight: 0` lets a part become
 * lower than its content instead of pushing the others out.
 */
const styles = StyleSheet.create({
  chat: { flex: 1, minHeight: 0 },
  timeline: { flex: 1, minHeight: 0 },
  overlay: { position: 'absolute', inset: 0, pointerEvents: 'box-none' },
  top: { paddingBottom: chatUiSize(2) },
  viewport: { flex: 1, minHeight: 0, pointerEvents: 'box-none' },
  // On a low screen a long text is scrolled in its field.
  bottom: { flexShrink: 1, pointerEvents: 'box-none' },
});
