import { useMemo, useRef, useState } from 'react';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { isStartCallFailure } from '@/calls/state/call-state';
import type { Conversation } from '@/chat/personal/conversation/conversation';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { useLanguage } from '@/core/i18n/use-language';
import { type ChatMessage, historyKey, type ReplyReference } from '@/model/messages/message-records';
import { type MessageActions, useMessageActions } from '@/screens/actions/personal/message-actions';
import { MessageActionOverlays } from '@/screens/actions/personal/overlays';
import { MessageSelectionToolbar } from '@/screens/actions/shared/selection-toolbar';
import { placeCall } from '@/screens/calls/place-call';
import { PersonalContactCard } from '@/screens/contact/card/personal-card';
import { ConversationVoicePlaybackProvider } from '@/screens/media/playback/voice-provider';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import { ChatMediaGallery } from '@/screens/message/media/chat-gallery';
import { useCallBusy, useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import type { NetworkChatProps } from '@/screens/shell/screen-properties';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { SectionTypography } from '@/ui/kit/text/section-text';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { ChatAttachmentSheet } from '../composer/attachment-sheet';
import { ChatComposer } from '../composer/chat-composer';
import type { GrowingMessageInputHandle } from '../composer/growing-input';
import { useComposer } from '../composer/use-composer';
import { useChatTyping } from '../composer/use-typing';
import { ChatFrame, ChatTimeline } from '../frame/chat-frame';
import { useChatFrame } from '../frame/use-chat-frame';
import { useChatRequest } from '../frame/use-chat-request';
import { FailurePlate, StatePlate } from '../notices/notice-plates';
import { PendingAttachments } from '../notices/pending-attachments';
import { SupportChatNotice } from '../notices/support-notice';
import { useChatSearch } from '../search/use-chat-search';
import { rowKeyOf } from '../timeline/chat-rows';
import type { VisibilityCandidate } from '../timeline/row-visibility';
import { useRowHandlers } from '../timeline/use-row-handlers';
import { useSendingOf, useUntoldFailure } from '../timeline/use-sending-of';
import { CallEndNotice } from './call-end-notice';
import { ChatHeader } from './chat-header';
import { useChatMessages, useClearedAt, useVisibleChatMessages } from './chat-messages';
import { ChatRow } from './chat-row';
import { EmptyChat } from './empty-chat';
import { isUnread, useReadMarking } from './read-marking';
import { ChatRowContext, type ChatRows, type RowActions } from './row-context';
import { failuresForgottenAt, shownCalls } from './shown-calls';
import { createTimelineRows, type TimelineRow } from './timeline-rows';

const GONE = 'Исходное сообщение удалено или недоступно.';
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

  const input = useRef<GrowingMessageInputHandle>(null);
  const actions = useMessageActions(dialog, contact, () => setTimeout(() => input.current?.focus()));
  const isInFront = [useAppVisible(), !chat.chatCovered, !useMediaViewerVisible()].every(Boolean);
  const isVisible = isInFront && !actions.covered;
  const isSelecting = actions.selecting;

  const source = useChatMessages(peer, live);
  const messages = useVisibleChatMessages(source.messages);
  const [clearedAt, setClearedAt] = useClearedAt(peer);
  const [localError, setLocalError] = usePassingText();
  const messenger = useMessengerSource();
  const call = async (isVideo: boolean) => {
    const failure = await placeCall(messenger.current(), peer, isVideo);
    // That a call could not begin stands among the messages.
    if (!isStartCallFailure(failure)) setLocalError(failure && t(failure));
  };
  const [isCardOpen, setCardOpen] = useState(false);

  const jump = useSteadyHandler((key: string) => {
    if (!list.current?.showRow(rowKeyOf(rows, key))) setLocalError(t(GONE));
  });
  const search = useChatSearch({ messages, isEnabled: isVisible && !isSelecting, jump });
  const { logs, dismissedAt } = chat;
  const calls = useMemo(
    () => shownCalls({ logs: logs.filter(log => log.peer === peer), messages, clearedAt, dismissedAt }),
    [logs, peer, messages, clearedAt, dismissedAt],
  );
  const rows = useRows({ messages, conversation, search, actions, calls });

  const frame = useChatFrame({
    isVisible,
    isSearching: search.open,
    canSee: isVisible && canMessage,
  });
  const { list, seen } = frame;
  const missed = useReadMarking({
    hub,
    dialog: canMessage ? dialog : undefined,
    peer,
    messages: source.messages,
    shown: messages,
    isVisible,
    seen,
    isService: !!contact.service || contact.testSlot !== undefined,
  });

  const typing = useChatTyping(
    chat.typingApi,
    useMemo(() => ({ peer }), [peer]),
    canMessage && !chat.isBlocked && !contact.service,
  );
  const composer = useComposer({
    chat: conversation,
    owner: hub?.publicKey,
    target: `personal:${peer}`,
    input,
    replies: actions,
    typing,
    isFree: isVisible && !isSelecting,
    canWrite: canMessage,
    onAccepted: () => list.current?.showNewest(true),
    onFailure: setLocalError,
  });
  const { isVoiceBusy, attaching } = composer;
  const isCalling = useCallBusy();

  const openQuote = useSteadyHandler(({ author, id }: ReplyReference) =>
    jump(`${author === hub?.publicKey ? 'me' : 'peer'}:${id}`),
  );
  const exit = useSteadyHandler(() => {
    if (!isVisible || isSelecting || isVoiceBusy) return;
    input.current?.blur();
    onBack();
  });
  const stopLocation = useSteadyHandler(async ({ id }: ChatMessage) => conversation?.locations.stopLocation(id));
  const { open, answer, retry } = useRowHandlers<ChatMessage>(conversation, actions);
  const rowActions = useMemo<RowActions>(
    () => ({
      open,
      answer,
      exit,
      openQuote,
      cleanCopy: actions.beginCleanCopy,
      retry,
      stopLocation,
      measure: frame.visibility.rowRef,
    }),
    [open, answer, exit, openQuote, actions.beginCleanCopy, retry, stopLocation, frame.visibility],
  );
  useChatRequest(hub?.publicKey, `personal:${peer}`, () => list.current?.showNewest());
  const labels = useChatDayLabels();
  const { name, service, testSlot } = contact;
  const rowContext = useMemo<ChatRows>(
    () => ({
      chat: conversation,
      contact: { publicKey: peer, name, service, testSlot },
      labels,
      actions: rowActions,
      canMessage,
      isSelecting,
    }),
    [conversation, peer, name, service, testSlot, labels, rowActions, canMessage, isSelecting],
  );
  // The test contacts have no line under their messages.
  const chatError = useUntoldFailure(chat.error, testSlot === undefined ? conversation : undefined, source.messages);
  const error = [chatError, source.error, composer.error].map(visibleError).find(Boolean);

  const timeline = (
    <ChatRowContext.Provider value={rowContext}>
      <ConversationVoicePlaybackProvider messages={messages} enabled={isInFront && !isVoiceBusy && !isCalling}>
        <ChatMediaGallery
          messages={messages}
          author={({ from }) => (from === 'me' ? t('Вы') : contact.name)}
          source={canMessage ? conversation : undefined}
          peerKey={peer}
          onForward={message => actions.beginForward([message as ChatMessage])}
          onDelete={message => actions.beginDelete([message as ChatMessage])}
        >
          <ChatTimeline
            frame={frame}
            search={search}
            rows={rows}
            keyOf={keyOfRow}
            draw={drawRow}
            partsOf={unreadOf}
            onTouchEnd={composer.putAway}
            empty={<EmptyChat isReady={source.isReady} error={source.error} isBlocked={chat.isBlocked} />}
            afterNewest={
              <>
                {error && <FailurePlate>{t(error)}</FailurePlate>}
                <CallEndNotice
                  peer={peer}
                  clearedAt={clearedAt}
                  failuresSince={failuresForgottenAt({ messages, dismissedAt })}
                  calls={calls}
                />
                {conversation && <PendingAttachments scope={conversation} />}
              </>
            }
          />
        </ChatMediaGallery>
      </ConversationVoicePlaybackProvider>
    </ChatRowContext.Provider>
  );

  return (
    <ChatFrame
      frame={frame}
      scope={`peer:${peer}`}
      timeline={timeline}
      search={search}
      formatDay={labels.label}
      isBottomHeld={isSelecting || composer.isEmojiOpen || isVoiceBusy}
      isBottomFull={composer.isEmojiOpen || isSelecting}
      isCovered={chat.chatCovered || actions.covered || isCardOpen || isVoiceBusy || attaching !== undefined}
      onShowNewest={() => list.current?.showNewest(true)}
      onShowMissed={missed ? () => jump(missed) : undefined}
      header={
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
            composer.setEmojiOpen(false);
            search.show();
          }}
          onCall={isVideo => void call(isVideo)}
        />
      }
      bottom={
        <>
          {/* Not at the end of the timeline: whoever reads further up wouldn't see it. */}
          {localError !== '' && <FailurePlate>{visibleError(localError)}</FailurePlate>}
          {actions.notice !== '' && <StatePlate>{actions.notice}</StatePlate>}
          {contact.service === 'support' && <SupportChatNotice />}
          {isSelecting ? (
            <MessageSelectionToolbar actions={actions} />
          ) : (
            <ChatComposer
              composer={composer}
              canWrite={canMessage}
              placeholder={t(chat.isBlocked ? 'Контакт в чёрном списке' : canMessage ? 'Сообщение' : 'Подключаем…')}
              hasReels={contact.service !== 'support'}
              explainsActions={contact.service !== 'support'}
              reply={actions.reply}
              replyAuthor={actions.reply?.author === peer ? contact.name : t('Вы')}
              onCancelReply={() => actions.setReply(undefined)}
              onFocus={() => list.current?.showNewest()}
            />
          )}
        </>
      }
    >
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
            composer.clear();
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
          chat={conversation}
          hasContacts={contact.service !== 'support'}
          actions={actions}
          onQueued={() => list.current?.showNewest(true)}
          onClose={() => composer.attach()}
        />
      )}
    </ChatFrame>
  );
}

/** What counts as read once it was seen; the photos of an album are seen one by one. */
function unreadOf(row: TimelineRow, index: number): VisibilityCandidate[] {
  if (row.kind === 'event') return [];
  return (row.album ?? [row.message]).filter(isUnread).map(message => ({
    key: historyKey(message),
    index,
    time: message.time,
    media: !!(message.attachment || message.voice),
  }));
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
  const sendingOf = useSendingOf(conversation, messages);
  const { selectedKeys, selecting } = actions;
  return useMemo(
    () =>
      build({
        messages,
        calls,
        selected: selectedKeys,
        isSelecting: selecting,
        found: search.key,
        sendingOf,
      }),
    [build, messages, calls, selectedKeys, selecting, search.key, sendingOf],
  );
}
