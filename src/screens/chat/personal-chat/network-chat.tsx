/*
 * Joins everything a personal chat needs into one screen: the live dialog from the messenger, the
 * stored history, the calls, the tools and the composer. Messages and call logs are filtered and
 * built into rows, which the timeline draws through the row context. What the user sees flows back
 * as `seen` into read marking, which in turn names a missed message to jump to. The contact card
 * and the action overlays lie over the same frame. Until the dialog is initialized the chat can be
 * read but not written in.
 */
import { useMemo, useRef, useState } from 'react';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { isStartCallFailure } from '@/calls/state/call-state';
import { language, t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { useMessageActions } from '@/screens/actions/personal/message-actions';
import { MessageActionOverlays } from '@/screens/actions/personal/overlays';
import { placeCall } from '@/screens/calls/place-call';
import { PersonalContactCard } from '@/screens/contact/card/personal-card';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import type { NetworkChatProps } from '@/screens/shell/screen-properties';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { SectionTypography } from '@/ui/kit/text/section-text';
import type { GrowingMessageInputHandle } from '../composer/growing-input';
import { useChatTyping } from '../composer/use-typing';
import { ChatFrame, ChatTimeline } from '../frame/chat-frame';
import { type ChatView, useChatView } from '../frame/use-chat-view';
import { FailurePlate, StatePlate } from '../notices/notice-plates';
import { PendingAttachments } from '../notices/pending-attachments';
import { SupportChatNotice } from '../notices/support-notice';
import { rowKeyOf } from '../timeline/chat-rows';
import type { VisibilityCandidate } from '../timeline/row-visibility';
import { useSendingOf, useUntoldFailure } from '../timeline/use-sending-of';
import type { ToolChat } from '../tools/chat-tool';
import { CallEndNotice } from './call-end-notice';
import { ChatHeader } from './chat-header';
import { useChatMessages, useClearedAt, useVisibleChatMessages } from './chat-messages';
import { ChatRow } from './chat-row';
import { EmptyChat } from './empty-chat';
import { isUnread, useReadMarking } from './read-marking';
import { type ChatRows, ChatRowsProvider } from './row-context';
import { failuresForgottenAt, shownCalls } from './shown-calls';
import { createTimelineRows, type TimelineRow } from './timeline-rows';

const GONE = 'Исходное сообщение удалено или недоступно.';
/**
 * One shared empty array keeps the call memo further down from running again on each render while
 * there is no hub.
 */
const noCalls = [] as const;
const noRows: TimelineRow[] = [];

/** The chat with one contact. */
export function NetworkChat(props: NetworkChatProps) {
  return (
    <SectionTypography enabled>
      {/* What is written or quoted for one person is never there for another. */}
      <Chat key={props.contact.publicKey} {...props} />
    </SectionTypography>
  );
}

/**
 * The order of the hooks follows their data: messages and actions feed the view, the view's tools
 * feed the rows, and the rows' visibility feeds read marking. React also needs this order to stay
 * the same on each render.
 */
function Chat({ contact, onBack, ...contactActions }: NetworkChatProps) {
  const peer = contact.publicKey;
  const chat = useMessenger(({ hub }) => {
    const dialog = hub?.dialogs.get(peer);
    return {
      hub,
      dialog,
      live: dialog?.initialized ? dialog.messages : undefined,
      error: dialog?.error ?? '',
      logs: hub?.callLog.entries ?? noCalls,
      dismissedAt: hub?.callLog.failuresDismissedAt(peer) ?? 0,
      isBlocked: !!hub?.blocked.has(peer),
      typingApi: hub?.api,
    };
  });
  const { hub, dialog, live } = chat;
  const conversation = dialog?.conversation;
  // A loaded chat without messages can be written in too: an empty array is not undefined. Most of
  // what follows takes this as the sign that the dialog is live.
  const canMessage = live !== undefined;

  const input = useRef<GrowingMessageInputHandle>(null);
  // The focus is set in a later task, and `?.` covers an input that has gone by then.
  const actions = useMessageActions(dialog, contact, () => setTimeout(() => input.current?.focus()));
  const source = useChatMessages(peer, live);
  // The view and the calls work with this list, while read marking, the contact card and the
  // search for an untold failure take source.messages.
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
  const owner = hub?.publicKey;
  const typing = useChatTyping(
    chat.typingApi,
    useMemo(() => ({ peer }), [peer]),
    canMessage && !chat.isBlocked && !contact.service,
  );
  // view and rows are declared further down, so this function may be called only after the render
  // has passed them, for example from a press. Called earlier, it would throw. If the list can't
  // show the row, the user is told that the message is gone.
  const showMessage = (key: string) => {
    if (!view.frame.list.current?.showRow(rowKeyOf(rows, key))) setLocalError(t(GONE));
  };
  const view = useChatView({
    chat: conversation,
    owner,
    target: `personal:${peer}`,
    ...useTwoPeople(owner, contact),
    clearedAt,
    messages,
    actions,
    input,
    typing,
    isWindowOpen: isCardOpen,
    canWrite: canMessage,
    canRead: canMessage,
    hasTools: !chat.isBlocked && !contact.service,
    showMessage,
    // A quote names its author by public key, but history keys have just two sides. For id 5, the
    // owner's key gives 'me:5' and any other author gives 'peer:5'.
    showQuoted: ({ author, id }) => showMessage(`${author === owner ? 'me' : 'peer'}:${id}`),
    onFailure: setLocalError,
    onBack,
  });
  const { isVisible, frame } = view;
  const { logs, dismissedAt } = chat;
  // The hub's log holds calls with other contacts too, so it is narrowed to this peer before
  // shownCalls decides what remains.
  const calls = useMemo(
    () => shownCalls({ logs: logs.filter(log => log.peer === peer), messages, clearedAt, dismissedAt }),
    [logs, peer, messages, clearedAt, dismissedAt],
  );
  const known = useRows(view, calls, clearedAt);
  // Calls and letters alone, before the messages have been read, would look as if those were gone.
  const rows = source.isReady || source.error ? known : noRows;
  // Without a dialog nothing is marked as read, so it is held back until the history is live.
  // `shown` holds just the messages that have a row, while `messages` is the full source. The
  // returned key feeds the button for missed messages through showMessage.
  const missed = useReadMarking({
    hub,
    dialog: canMessage ? dialog : undefined,
    peer,
    messages: source.messages,
    shown: view.tools.left,
    isVisible,
    seen: frame.seen,
    isService: !isPerson(contact),
  });

  const labels = useChatDayLabels();
  const { name, service, testSlot } = contact;
  const isSelecting = actions.selection.isOpen;
  // The contact is rebuilt from single fields, so a new contact object with the same values leaves
  // this context as it was and the rows needn't render for it. A field that a row comes to need
  // must be added both to the object and to the dependencies.
  const rowContext = useMemo<ChatRows>(
    () => ({
      chat: conversation,
      contact: { publicKey: peer, name, service, testSlot },
      labels,
      actions: view.rowActions,
      canMessage,
      isSelecting,
    }),
    [conversation, peer, name, service, testSlot, labels, view.rowActions, canMessage, isSelecting],
  );
  // The test contacts have no line under their messages.
  const chatError = useUntoldFailure(chat.error, testSlot === undefined ? conversation : undefined, source.messages);
  // One error is shown at a time, in the order chat, history, composer. If visibleError leaves '',
  // 'B' and 'C', the plate says B.
  const error = [chatError, source.error, view.composer.error].map(visibleError).find(Boolean);

  // The provider has to enclose the timeline, because drawRow passes nothing but the row and
  // ChatRow reads the rest from the context.
  const timeline = (
    <ChatRowsProvider value={rowContext}>
      <ChatTimeline
        view={view}
        rows={rows}
        keyOf={keyOfRow}
        draw={drawRow}
        partsOf={unreadOf}
        source={canMessage ? conversation : undefined}
        peerKey={peer}
        authorName={({ from }) => (from === 'me' ? t('Вы') : contact.name)}
        empty={
          <EmptyChat
            isReady={source.isReady}
            error={source.error}
            isBlocked={chat.isBlocked}
            canCall={contact.service !== 'support'}
          />
        }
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
    </ChatRowsProvider>
  );

  return (
    <ChatFrame
      view={view}
      scope={`peer:${peer}`}
      timeline={timeline}
      formatDay={labels.label}
      onShowMissed={missed ? () => showMessage(missed) : undefined}
      header={
        <ChatHeader
          {...view.ways}
          contact={contact}
          isTyping={typing.peers.includes(peer)}
          onProfile={() => {
            // Taking the focus from the input lets the keyboard close before the card covers the
            // chat.
            input.current?.blur();
            setCardOpen(true);
          }}
          onCall={isVideo => void call(isVideo)}
        />
      }
      notices={
        <>
          {/* Not at the end of the timeline: whoever reads further up wouldn't see it. */}
          {localError !== '' && <FailurePlate>{visibleError(localError)}</FailurePlate>}
          {actions.work.notice !== '' && <StatePlate>{actions.work.notice}</StatePlate>}
          {contact.service === 'support' && <SupportChatNotice />}
        </>
      }
      placeholder={t(chat.isBlocked ? 'Контакт в чёрном списке' : canMessage ? 'Сообщение' : 'Подключаем…')}
      hasReels={contact.service !== 'support'}
      explainsActions={contact.service !== 'support'}
      hasContacts={contact.service !== 'support'}
    >
      <MessageActionOverlays actions={actions} contact={contact} />
      {isCardOpen && (
        <PersonalContactCard
          {...contactActions}
          contact={contact}
          messages={source.isReady ? source.messages : undefined}
          error={source.error}
          onLocate={view.locate}
          onForward={actions.forwarding.beginForward}
          onCleared={time => {
            // The new time hides older calls and events at once, and the draft goes with the
            // history.
            setClearedAt(time);
            view.composer.clear();
            // What is shown of a chat that isn't live is read when it opens.
            if (!canMessage) onBack();
          }}
          onCall={isVideo => void call(isVideo)}
          onClose={() => setCardOpen(false)}
        />
      )}
    </ChatFrame>
  );
}

/** Who is in the chat, and what they are called. */
function useTwoPeople(owner = '', { publicKey, name, photo }: Contact): Pick<ToolChat, 'name' | 'people' | 'nameOf'> {
  const currentLanguage = language();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has another word for the user
  return useMemo(() => {
    // Without a hub the owner's key is '' here, so the user still has an entry under the name for
    // oneself.
    const [own, other] = [
      { publicKey: owner, name: t('Вы') },
      { publicKey, name, photo },
    ];
    // With owner A and contact B, key B gives the contact's name, A gives the word for the user,
    // and C the unknown author. While the owner isn't known, C can't be told from the user and
    // gets the user's word.
    const nameOf = (key: string) => {
      if (key === publicKey) return name;
      // A voice message may quote somebody else: the user didn't say that.
      return !owner || key === owner ? own.name : t('Неизвестный автор');
    };
    return { name, people: [own, other], nameOf };
  }, [owner, publicKey, name, photo, currentLanguage]);
}

/** What counts as read once it was seen; the photos of an album are seen one by one. */
function unreadOf(row: TimelineRow, index: number): VisibilityCandidate[] {
  // Events have nothing to mark, and own, read or deleted messages drop out through isUnread. An
  // album of three photos with one already read gives two candidates, both with the index of their
  // shared row.
  if (row.kind === 'event') return [];
  return (row.album ?? [row.message]).filter(isUnread).map(message => ({
    key: historyKey(message),
    index,
    time: message.time,
    media: !!(message.attachment || message.voice),
  }));
}

/**
 * Kept outside the component, these two are the same functions on each render, so the timeline
 * doesn't get new props because of them.
 */
const keyOfRow = ({ key }: TimelineRow) => key;
const drawRow = (row: TimelineRow) => <ChatRow row={row} />;

/**
 * Turns the messages left by the tools, the calls and the tools' events into rows. Each input that
 * changes how a row looks, such as selection, search hit or sending state, is a dependency, so a
 * change in any of them builds the list again.
 */
function useRows(
  { chat, tools, search, actions }: ChatView<ChatMessage>,
  calls: readonly CallLogEntry[],
  clearedAt: number,
): TimelineRow[] {
  const { left: messages, events } = tools;
  // The bound is strict: with clearedAt 100, an event at 100 is dropped and one at 101 stays.
  const told = useMemo(() => events.filter(({ time }) => time > clearedAt), [events, clearedAt]);
  // useState gets the function itself, not its result: React calls it for the first render and
  // keeps the builder it returns. Each mounted chat thus has its own builder, and another contact
  // starts with a new one.
  const [build] = useState(createTimelineRows);
  const sendingOf = useSendingOf(chat, messages);
  const { keys: selected, isOpen: isSelecting } = actions.selection;
  const found = search.key;
  return useMemo(
    () => build({ messages, calls, told, selected, isSelecting, found, sendingOf }),
    [build, messages, calls, told, selected, isSelecting, found, sendingOf],
  );
}
