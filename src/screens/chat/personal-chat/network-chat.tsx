import { useEffect, useMemo, useRef, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { isStartCallFailure } from '@/calls/state/call-state';
import { watchTogetherChat } from '@/chat/chat-requests';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { useLanguage } from '@/core/i18n/use-language';
import { type ChatMessage, historyKey, type ReplyReference } from '@/model/messages/message-records';
import { useInsets } from '@/platform/window-frame';
import { type MessageActions, useMessageActions } from '@/screens/actions/personal/message-actions';
import { MessageActionOverlays } from '@/screens/actions/personal/overlays';
import { MessageReplyPreview } from '@/screens/actions/personal/reply-preview';
import { MessageSelectionToolbar } from '@/screens/actions/personal/selection-toolbar';
import { placeCall } from '@/screens/calls/place-call';
import { PersonalContactCard } from '@/screens/contact/card/personal-card';
import { ConversationVoicePlaybackProvider } from '@/screens/media/playback/voice-provider';
import { ChatMediaGallery } from '@/screens/message/media/chat-gallery';
import { useCallBusy } from '@/screens/message/media/media-source';
import { ChatWallpaperArea } from '@/screens/settings/look/wallpaper-area';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import type { NetworkChatProps } from '@/screens/shell/screen-properties';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { ComposerEmojis } from '../composer/emoji-panel';
import type { GrowingMessageInputHandle } from '../composer/growing-input';
import { awaitLocalMessageSave, createComposerSubmission } from '../composer/submission';
import { useComposerDraft } from '../composer/use-composer-draft';
import { useChatTyping } from '../composer/use-typing';
import { useBarHeight } from '../glass/glass-layout';
import { useChatScrollGlass, useGlassOpacity } from '../glass/use-scroll-glass';
import { noticeStyles } from '../notices/notice-styles';
import { PendingAttachments } from '../notices/pending-attachments';
import { SupportChatNotice } from '../notices/support-notice';
import { usePassingText } from '../notices/use-passing-text';
import { VoiceNotice } from '../notices/voice-notice';
import { ChatSearchBar } from '../search/search-bar';
import { useChatSearch } from '../search/use-chat-search';
import type { VisibilityCandidate } from '../timeline/row-visibility';
import { ScrollDay, useScrollDay } from '../timeline/scroll-day';
import { ChatTailButton } from '../timeline/tail-button';
import { TimelineList, type TimelineListHandle } from '../timeline/timeline-list';
import { useChatDayLabels } from '../timeline/use-day-labels';
import { useRowVisibility } from '../timeline/use-row-visibility';
import { ChatAttachmentSheet } from './attachment-sheet';
import { CallEndNotice } from './call-end-notice';
import { ChatHeader } from './chat-header';
import { useChatMessages, useClearedAt, useVisibleChatMessages } from './chat-messages';
import { ChatRow } from './chat-row';
import { ComposerRow } from './composer-row';
import { EmptyChat } from './empty-chat';
import { useReadMarking } from './read-marking';
import { ChatRowContext, type ChatRows, type RowActions } from './row-context';
import { failuresForgottenAt, shownCalls } from './shown-calls';
import { createTimelineRows, rowKeyOf, type TimelineRow } from './timeline-rows';
import { useChatVoice } from './use-chat-voice';

const GONE = 'Исходное сообщение удалено или недоступно.';
const FAILED = 'Не получилось. Повторите попытку.';
const nobodySeen: ReadonlySet<string> = new Set();
const noCalls = [] as const;

/** The chat with one contact. */
export function NetworkChat(props: NetworkChatProps) {
  return (
    <SectionTypography enabled>
      {/* What is written or quoted for one person is never there for another. */}
      <Chat key={props.contact.publicKey} {...props} />
    </SectionTypography>
  );
}

function Chat({ contact, onBack, ...contactActions }: NetworkChatProps) {
  useLanguage();
  useThemePreference();
  const peer = contact.publicKey;
  const chat = useMessenger(({ hub, chatCovered }) => {
    const dialog = hub?.dialogs.get(peer);
    return {
      hub,
      chatCovered,
      dialog,
      live: dialog?.initialized ? dialog.messages : undefined,
      error: dialog?.error ?? '',
      logs: hub?.logs ?? noCalls,
      dismissedAt: hub?.dismissedCallFailures.get(peer) ?? 0,
      isBlocked: !!hub?.blocked.has(peer),
      typingApi: hub?.api,
    };
  });
  const { hub, dialog, live } = chat;
  const conversation = dialog?.conversation;
  const canMessage = live !== undefined;

  const list = useRef<TimelineListHandle>(null);
  const input = useRef<GrowingMessageInputHandle>(null);
  const actions = useMessageActions(dialog, contact, () => setTimeout(() => input.current?.focus()));
  const isAppVisible = useAppVisible();
  const isViewerOpen = useMediaViewerVisible();
  const isVisible = isAppVisible && !chat.chatCovered && !isViewerOpen && !actions.covered;

  const source = useChatMessages(peer, live);
  const messages = useVisibleChatMessages(source.messages);
  const [clearedAt, setClearedAt] = useClearedAt(peer);
  const [localError, setLocalError] = usePassingText();
  const [isEmojiOpen, setEmojiOpen] = useState(false);
  const [emojiError, setEmojiError] = useState('');
  /** What is attached is being chosen or recorded. */
  const [attaching, setAttaching] = useState<'files' | 'reel'>();
  const messenger = useMessengerSource();
  const call = async (isVideo: boolean) => {
    const failure = await placeCall(messenger.current(), peer, isVideo);
    // That a call could not begin stands among the messages.
    if (!isStartCallFailure(failure)) setLocalError(failure && t(failure));
  };
  const [isCardOpen, setCardOpen] = useState(false);
  useEffect(() => {
    if (!isVisible || actions.selecting) setEmojiOpen(false);
  }, [isVisible, actions.selecting]);

  const jump = useSteadyHandler((key: string) => {
    if (!list.current?.showRow(rowKeyOf(rows, key))) setLocalError(t(GONE));
  });
  const search = useChatSearch({ messages, keyOf: historyKey, isEnabled: isVisible && !actions.selecting, jump });
  const { logs, dismissedAt } = chat;
  const calls = useMemo(
    () => shownCalls({ logs: logs.filter(log => log.peer === peer), messages, clearedAt, dismissedAt }),
    [logs, peer, messages, clearedAt, dismissedAt],
  );
  const rows = useRows({ messages, conversation, search, actions, calls });

  const { draft, text, error: draftError } = useComposerDraft(hub?.publicKey, `personal:${peer}`);
  const typing = useChatTyping(
    chat.typingApi,
    useMemo(() => ({ peer }), [peer]),
    canMessage && !chat.isBlocked && !contact.service,
  );

  const [seen, setSeen] = useState(nobodySeen);
  const viewport = useRef<View>(null);
  const [top, onTopLayout] = useBarHeight();
  const [bottom, onBottomLayout] = useBarHeight();
  const visibility = useRowVisibility({
    isEnabled: isVisible && canMessage,
    viewport,
    onVisible: shown => setSeen(shown.length ? new Set(shown.map(row => row.key)) : nobodySeen),
    top,
    bottom,
  });
  useReadMarking({
    hub,
    dialog: canMessage ? dialog : undefined,
    peer,
    messages: source.messages,
    isVisible,
    seen,
    isService: !!contact.service || contact.testSlot !== undefined,
  });

  const [submit] = useState(createComposerSubmission);
  const send = useSteadyHandler(() =>
    submit(
      () => input.current?.finishForSend(),
      async (final, release) => {
        if (!conversation) return;
        if (final !== draft.read()) draft.setText(final);
        const checkpoint = draft.checkpoint();
        const replyTo = await actions.replyForSend();
        setLocalError('');
        await awaitLocalMessageSave(saved => {
          const onSaved = () => {
            void draft.sent(checkpoint);
            saved();
          };
          const accepted = (id: string) => {
            draft.clearAccepted(checkpoint, () => conversation.stagedText(id));
            release();
            typing.stop();
            setEmojiOpen(false);
            actions.clearSavedReply(replyTo);
            list.current?.showNewest(true);
          };
          return conversation.sendText(
            final,
            onSaved,
            replyTo && { replyTo },
            checkpoint && {
              draft: checkpoint,
              preserve: (keep, discard) => draft.preserveAccepted(checkpoint, keep, discard),
              accepted,
            },
          );
        });
      },
    ).catch(error => setLocalError(t((error instanceof Error && error.message) || FAILED))),
  );

  const isCalling = useCallBusy();
  const voice = useChatVoice(conversation, actions, canMessage && isVisible && !actions.selecting);
  const isVoiceBusy = voice.starting || voice.hasRecording || voice.processing;
  const canHear = isAppVisible && !chat.chatCovered && !isViewerOpen && !isVoiceBusy && !isCalling;

  const openQuote = useSteadyHandler(({ author, id }: ReplyReference) =>
    jump(`${author === hub?.publicKey ? 'me' : 'peer'}:${id}`),
  );
  const exit = useSteadyHandler(() => {
    if (!isVisible || actions.selecting || isVoiceBusy) return;
    input.current?.blur();
    onBack();
  });
  const retry = useSteadyHandler(async ({ id }: ChatMessage) => conversation?.retry(id));
  const stopLocation = useSteadyHandler(async ({ id }: ChatMessage) => conversation?.stopLocation(id));
  // Until a text is stored, nothing can refer to it.
  const isStored = ({ id }: ChatMessage) => !conversation?.stagedText(id);
  const open = useSteadyHandler((message: ChatMessage, preview?: () => void) => {
    if (isStored(message)) actions.open(message, preview);
  });
  const answer = useSteadyHandler((message: ChatMessage) => {
    if (isStored(message)) actions.answerMessage(message);
  });
  const rowActions = useMemo<RowActions>(
    () => ({
      open,
      answer,
      exit,
      openQuote,
      cleanCopy: actions.beginCleanCopy,
      retry,
      stopLocation,
      measure: visibility.rowRef,
    }),
    [open, answer, exit, openQuote, actions.beginCleanCopy, retry, stopLocation, visibility],
  );
  // Whoever wants to see this chat while it is open wants to see what is new.
  useEffect(
    () =>
      watchTogetherChat(({ owner, id }) => {
        if (owner === hub?.publicKey && id === `personal:${peer}`) list.current?.showNewest();
      }),
    [hub, peer],
  );
  const labels = useChatDayLabels();
  const isSelecting = actions.selecting;
  const { name, service, testSlot } = contact;
  const rowContext = useMemo<ChatRows>(
    () => ({
      contact: { publicKey: peer, name, service, testSlot },
      labels,
      actions: rowActions,
      canMessage,
      isSelecting,
    }),
    [peer, name, service, testSlot, labels, rowActions, canMessage, isSelecting],
  );

  const glass = useChatScrollGlass(isVisible && !search.open);
  const isBottomHidden = glass.isBottomHidden && !isSelecting && !isEmojiOpen && !isVoiceBusy;
  const headerOpacity = useGlassOpacity(glass.isActive);
  const bottomOpacity = useGlassOpacity(isBottomHidden);
  const scrollDay = useScrollDay(isVisible);
  const [isTailSeen, setTailSeen] = useState(true);
  const insets = useInsets();
  const keyboardViewport = useComposerViewport();
  const error = [chat.error, source.error, draftError].map(visibleError).find(Boolean);

  const timeline = (
    <ChatRowContext.Provider value={rowContext}>
      <ConversationVoicePlaybackProvider messages={messages} enabled={canHear}>
        <ChatMediaGallery
          messages={messages}
          author={({ from }) => (from === 'me' ? t('Вы') : contact.name)}
          source={canMessage ? conversation : undefined}
          peerKey={peer}
          onForward={message => actions.beginForward([message as ChatMessage])}
          onDelete={message => actions.beginDelete([message as ChatMessage])}
        >
          <View style={styles.timeline} onTouchEnd={() => input.current?.blur()}>
            <TimelineList
              ref={list}
              rows={rows}
              keyOf={keyOfRow}
              draw={drawRow}
              top={top}
              bottom={bottom}
              hasRoom={search.key !== undefined}
              empty={<EmptyChat isReady={source.isReady} error={source.error} />}
              afterNewest={
                <>
                  {error && (
                    <TransientNotice accessibilityRole="alert" style={[noticeStyles.plate, noticeStyles.failure]}>
                      {t(error)}
                    </TransientNotice>
                  )}
                  <CallEndNotice
                    peer={peer}
                    clearedAt={clearedAt}
                    failuresSince={failuresForgottenAt({ messages, dismissedAt })}
                    calls={calls}
                  />
                  {conversation && <PendingAttachments scope={conversation} />}
                </>
              }
              onRowsSeen={useSteadyHandler((shown: TimelineRow[]) => {
                if (shown[0]) scrollDay.onOldestSeen(shown[0].time);
                visibility.candidates(shown.flatMap(mediaOf));
              })}
              onNewestSeen={setTailSeen}
              onScroll={useSteadyHandler((distance: number) => {
                glass.onScroll(distance);
                scrollDay.onScroll();
                visibility.refresh();
              })}
              onUserScroll={useSteadyHandler((isScrolling: boolean) => {
                glass.onUserScroll(isScrolling);
                scrollDay.onUserScroll(isScrolling);
              })}
            />
          </View>
        </ChatMediaGallery>
      </ConversationVoicePlaybackProvider>
    </ChatRowContext.Provider>
  );

  return (
    <View
      ref={keyboardViewport.ref}
      onLayout={keyboardViewport.onLayout}
      // The app ends below the status bar; a chat shines through it.
      style={[styles.chat, { marginTop: -insets.top, backgroundColor: colors.background }, keyboardViewport.style]}
    >
      <ChatWallpaperArea
        scope={`peer:${peer}`}
        backdrop={timeline}
        topCoverHeight={top}
        topCoverOpacity={headerOpacity}
        blocked={chat.chatCovered || actions.covered || isCardOpen || isVoiceBusy || attaching !== undefined}
      >
        <View style={styles.overlay}>
          <Animated.View
            onLayout={onTopLayout}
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
            <ChatHeader
              contact={contact}
              isTyping={typing.peers.includes(peer)}
              isSearchOpen={search.open}
              canSearch={isVisible && !isSelecting}
              onBack={onBack}
              onProfile={() => {
                input.current?.blur();
                setCardOpen(true);
              }}
              onSearch={() => {
                setEmojiOpen(false);
                search.show();
              }}
              onCall={isVideo => void call(isVideo)}
            />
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
          <View ref={viewport} collapsable={false} style={styles.viewport}>
            <ScrollDay time={scrollDay.time} formatDay={labels.label} top={chatUiSize(6)} />
            {!isTailSeen && <ChatTailButton top={chatUiSize(34)} onPress={() => list.current?.showNewest(true)} />}
          </View>
          <Animated.View
            onLayout={onBottomLayout}
            aria-hidden={isBottomHidden}
            style={[styles.bottom, { opacity: bottomOpacity }, isBottomHidden && styles.untouchable]}
          >
            {/* Not at the end of the timeline: whoever reads further up wouldn't see it. */}
            {localError !== '' && (
              <TransientNotice accessibilityRole="alert" style={[noticeStyles.plate, noticeStyles.failure]}>
                {visibleError(localError)}
              </TransientNotice>
            )}
            {actions.notice !== '' && (
              <SectionText accessibilityLiveRegion="polite" style={[noticeStyles.plate, noticeStyles.success]}>
                {actions.notice}
              </SectionText>
            )}
            {contact.service === 'support' && <SupportChatNotice />}
            {isSelecting ? (
              <MessageSelectionToolbar actions={actions} />
            ) : (
              <>
                {actions.reply && (
                  <MessageReplyPreview
                    reply={actions.reply}
                    peerKey={peer}
                    peerName={contact.name}
                    onCancel={() => actions.setReply(undefined)}
                  />
                )}
                <VoiceNotice voice={voice} />
                <ComposerRow
                  input={input}
                  text={text}
                  canMessage={canMessage}
                  isEmojiOpen={isEmojiOpen}
                  isAttaching={attaching === 'files'}
                  placeholder={t(chat.isBlocked ? 'Контакт в чёрном списке' : canMessage ? 'Сообщение' : 'Подключаем…')}
                  onChangeText={next => {
                    typing.change(next);
                    draft.setText(next);
                  }}
                  onFocus={() => {
                    setEmojiOpen(false);
                    list.current?.showNewest();
                  }}
                  onEmoji={() => {
                    setEmojiError('');
                    setEmojiOpen(!isEmojiOpen);
                    if (isEmojiOpen) input.current?.focus();
                    else input.current?.blur();
                  }}
                  onAttach={() => {
                    input.current?.blur();
                    setEmojiOpen(false);
                    setAttaching('files');
                  }}
                  onReel={
                    contact.service === 'support'
                      ? undefined
                      : () => {
                          input.current?.blur();
                          setEmojiOpen(false);
                          setAttaching('reel');
                        }
                  }
                  onSend={send}
                  voice={voice}
                  onRecord={() => {
                    setEmojiOpen(false);
                    voice.start();
                  }}
                />
                {isEmojiOpen && (
                  <ComposerEmojis
                    error={emojiError}
                    onClose={() => {
                      setEmojiOpen(false);
                      input.current?.focus();
                    }}
                    onPick={emoji => {
                      const fits = input.current?.insert(emoji);
                      setEmojiError(fits ? '' : 'В сообщении может быть не больше 4 000 символов.');
                      if (fits) setEmojiOpen(false);
                    }}
                  />
                )}
              </>
            )}
            <View
              style={
                isEmojiOpen || isSelecting
                  ? { height: insets.bottom, backgroundColor: colors.surface }
                  : { height: insets.bottom + chatUiSize(10) }
              }
            />
          </Animated.View>
        </View>
      </ChatWallpaperArea>
      <MessageActionOverlays actions={actions} contact={contact} />
      {isCardOpen && (
        <PersonalContactCard
          {...contactActions}
          contact={contact}
          messages={source.isReady ? source.messages : undefined}
          error={source.error}
          onLocate={message => jump(historyKey(message))}
          onForward={actions.beginForward}
          onCleared={time => {
            setClearedAt(time);
            actions.setReply(undefined);
            draft.setText('');
            // What is shown of a chat that isn't live is read when it opens.
            if (!canMessage) onBack();
          }}
          onCall={isVideo => void call(isVideo)}
          onClose={() => setCardOpen(false)}
        />
      )}
      {attaching && conversation && (
        <ChatAttachmentSheet
          isReel={attaching === 'reel'}
          contact={contact}
          conversation={conversation}
          actions={actions}
          onQueued={() => list.current?.showNewest(true)}
          onClose={() => setAttaching(undefined)}
        />
      )}
    </View>
  );
}

/** What counts as read only once it was seen; the photos of an album are seen one by one. */
function mediaOf(row: TimelineRow, index: number): VisibilityCandidate[] {
  if (row.kind === 'call') return [];
  return (row.album ?? [row.message])
    .filter(({ attachment, voice }) => attachment || voice)
    .map(message => ({ key: historyKey(message), index, time: message.time, media: true }));
}

const keyOfRow = ({ key }: TimelineRow) => key;
const drawRow = (row: TimelineRow) => <ChatRow row={row} />;

type RowsProps = {
  messages: readonly ChatMessage[];
  conversation: Conversation | undefined;
  search: { key: string | undefined };
  actions: MessageActions;
  calls: readonly CallLogEntry[];
};

function useRows({ messages, conversation, search, actions, calls }: RowsProps): TimelineRow[] {
  const [build] = useState(createTimelineRows);
  // What the chat says of messages on their way can change without a change of the messages.
  const sending = messages
    .filter(({ from, status }) => from === 'me' && status === 'pending')
    .map(({ id }) => `${id} ${conversation?.outgoingSending(id)} ${conversation?.outgoingError(id)}`)
    .join();
  const { selectedKeys, selecting } = actions;
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  return useMemo(
    () =>
      build({
        messages,
        calls,
        selected: selectedKeys,
        isSelecting: selecting,
        found: search.key,
        sendingOf: id => ({
          isSending: !!conversation?.outgoingSending(id),
          error: conversation?.outgoingError(id),
        }),
      }),
    [build, messages, calls, selectedKeys, selecting, search.key, conversation, sending],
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
