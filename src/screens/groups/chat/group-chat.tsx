import { useEffect, useMemo, useRef, useState } from 'react';
import { canManageGroup, groupLifecycleLabel } from '@/chat/groups/members/access';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { useLanguage } from '@/core/i18n/use-language';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import { useGroupMessageActions } from '@/screens/actions/group/group-actions';
import { GroupMessageMenu } from '@/screens/actions/group/group-overlays';
import { MessageSelectionToolbar } from '@/screens/actions/shared/selection-toolbar';
import { ChatAttachmentSheet } from '@/screens/chat/composer/attachment-sheet';
import { ChatComposer } from '@/screens/chat/composer/chat-composer';
import type { GrowingMessageInputHandle } from '@/screens/chat/composer/growing-input';
import { useComposer } from '@/screens/chat/composer/use-composer';
import { useChatTyping } from '@/screens/chat/composer/use-typing';
import { ChatFrame, ChatTimeline } from '@/screens/chat/frame/chat-frame';
import { useChatFrame } from '@/screens/chat/frame/use-chat-frame';
import { useChatRequest } from '@/screens/chat/frame/use-chat-request';
import { FailurePlate, StatePlate } from '@/screens/chat/notices/notice-plates';
import { PendingAttachments } from '@/screens/chat/notices/pending-attachments';
import { useChatSearch } from '@/screens/chat/search/use-chat-search';
import type { VisibilityCandidate } from '@/screens/chat/timeline/row-visibility';
import { useRowHandlers } from '@/screens/chat/timeline/use-row-handlers';
import { useUntoldFailure } from '@/screens/chat/timeline/use-sending-of';
import { ConversationVoicePlaybackProvider } from '@/screens/media/playback/voice-provider';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import { ChatMediaGallery } from '@/screens/message/media/chat-gallery';
import { useCallBusy, useMessenger } from '@/screens/shell/messenger-context';
import type { GroupChatProps } from '@/screens/shell/screen-properties';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { useShown } from '@/ui/kit/pages/use-shown';
import { SectionTypography } from '@/ui/kit/text/section-text';
import { useAppVisible, useMediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { GroupContactDetails } from '../members/member-details';
import { GroupReportUser } from '../members/report-window';
import { GroupSettings } from '../settings/group-settings';
import { useFindMessage } from './find-message';
import { GroupHeader } from './group-header';
import { useGroupReading } from './group-reading';
import { GroupRow } from './group-row';
import type { GroupRow as Row } from './group-rows';
import { OlderMessages } from './older-messages';
import { useNames, useShownPeople } from './people';
import { type GroupRowActions, GroupRowContext, type GroupRows } from './row-context';
import { useGroupRows } from './use-group-rows';
import { useGroupWallpaper } from './use-group-wallpaper';
import { type OpenGroup, useOpenGroup } from './use-open-group';

/** The chat of a group. */
export function GroupChat({ groupId, onBack }: GroupChatProps) {
  const group = useOpenGroup(groupId);
  const isShown = useShown();
  const leave = useSteadyHandler(() => {
    // The user may be in another chat by now.
    if (isShown.current) onBack();
  });
  return (
    <SectionTypography enabled>
      {/* Who was removed and comes back finds nothing of before. */}
      <Chat key={group.chat?.epoch} groupId={groupId} group={group} onBack={onBack} onLeft={leave} />
    </SectionTypography>
  );
}

type ChatProps = GroupChatProps & { group: OpenGroup; onLeft: () => void };

function Chat({ groupId, onBack, onLeft, group: open }: ChatProps) {
  useLanguage();
  useThemePreference();
  const { hub, chat, group, messages, canWrite } = open;
  const own = hub?.publicKey ?? '';
  const isChatCovered = useMessenger(({ chatCovered }) => chatCovered);
  const isInFront = [useAppVisible(), !isChatCovered, !useMediaViewerVisible()].every(Boolean);
  const people = useShownPeople(group);
  const nameOf = useNames(chat, people);

  const [isSettingsOpen, setSettingsOpen] = useState(false);
  const [shownMember, setShownMember] = useState<string>();
  const [reported, setReported] = useState<string>();
  const isWindowOpen = isSettingsOpen || shownMember !== undefined || reported !== undefined;
  const [error, setError] = usePassingText();

  const input = useRef<GrowingMessageInputHandle>(null);
  const actions = useGroupMessageActions({
    chat,
    messages,
    isReadOnly: !canWrite,
    focusComposer: () => setTimeout(() => input.current?.focus()),
    onReport: ({ author }: GroupMessage) => setReported(author),
  });
  const isSelecting = actions.selecting;
  const isVisible = isInFront && !isWindowOpen && !actions.covered;

  const search = useChatSearch({
    messages,
    isEnabled: isVisible && !isSelecting,
    jump(key) {
      reading.stop();
      find.stop();
      find.show(key);
    },
  });
  const frame = useChatFrame({
    isVisible,
    isSearching: search.open,
    canSee: isVisible && !isSelecting && open.canRead,
  });
  const { list, seen } = frame;
  const rows = useGroupRows({ open, found: search.key, selected: actions.selectedKeys, isSelecting });
  const find = useFindMessage({ chat, list, rows, onFailure: setError });
  const typing = useChatTyping(
    hub?.api,
    useMemo(() => ({ groupId }), [groupId]),
    canWrite,
  );
  const showNewest = useSteadyHandler((isAnimated: boolean) => {
    reading.stop();
    find.stop();
    list.current?.showNewest(isAnimated);
  });
  const composer = useComposer({
    chat,
    owner: hub?.publicKey,
    target: `group:${groupId}`,
    input,
    replies: actions,
    typing,
    isFree: isVisible && !isSelecting,
    canWrite,
    onAccepted: () => showNewest(true),
    onFailure: setError,
  });
  const { isVoiceBusy, attaching } = composer;
  const reading = useGroupReading({
    group: open,
    isVisible: isInFront && shownMember === undefined && reported === undefined,
    canRead: isVisible && !isSelecting && !attaching && open.canRead,
    seen,
    onFailure: setError,
  });
  useChatRequest(hub?.publicKey, `group:${groupId}`, () => showNewest(false));

  const exit = useSteadyHandler(() => {
    if (!isVisible || isSelecting || isVoiceBusy) return;
    input.current?.blur();
    onBack();
  });
  // Also when the answer to it got lost, or the user left on another device.
  const hasLeft = group?.state === 'left' && !open.canRead;
  useEffect(() => {
    if (hasLeft) onLeft();
  }, [hasLeft, onLeft]);
  const openQuote = useSteadyHandler((ref: MessageRef) => {
    reading.stop();
    void find.open(ref);
  });
  const { open: openMenu, answer, retry } = useRowHandlers<GroupMessage>(chat, actions);
  const openMessage = useSteadyHandler((message: GroupMessage, preview?: () => void) => {
    // The touch was for the panel.
    if (composer.isEmojiOpen) composer.putAway();
    else openMenu(message, preview);
  });
  const openMember = useSteadyHandler((publicKey: string) => {
    input.current?.blur();
    setShownMember(publicKey);
  });
  const rowActions = useMemo<GroupRowActions>(
    () => ({
      open: openMessage,
      answer,
      exit,
      openQuote,
      cleanCopy: actions.beginCleanCopy,
      retry,
      measure: frame.visibility.rowRef,
      showReactionPeople: actions.showReactionPeople,
      openMember,
    }),
    [
      openMessage,
      answer,
      exit,
      openQuote,
      actions.beginCleanCopy,
      retry,
      frame.visibility,
      actions.showReactionPeople,
      openMember,
    ],
  );
  const labels = useChatDayLabels();
  const rowContext = useMemo<GroupRows>(
    () => ({ chat, own, people, nameOf, labels, actions: rowActions, canWrite, isSelecting }),
    [chat, own, people, nameOf, labels, rowActions, canWrite, isSelecting],
  );
  const isCalling = useCallBusy();
  const ending = groupLifecycleLabel(group);
  const readOnly = open.canRead && !canWrite && 'Переписка доступна для чтения';
  const chatError = useUntoldFailure(open.chatError, chat, messages);
  const failure = [error, chatError, open.error, composer.error].map(visibleError).find(Boolean);

  const timeline = (
    <GroupRowContext.Provider value={rowContext}>
      <ConversationVoicePlaybackProvider
        messages={messages}
        enabled={isInFront && !isWindowOpen && !isVoiceBusy && !isCalling}
      >
        <ChatMediaGallery
          messages={messages}
          author={message => nameOf((message as GroupMessage).author)}
          source={chat}
          peerKey={undefined}
          onForward={message => actions.beginForward([message])}
          onDelete={message => actions.beginDelete([message as GroupMessage])}
        >
          <ChatTimeline
            frame={frame}
            search={search}
            rows={rows}
            keyOf={keyOfRow}
            draw={drawRow}
            partsOf={partsOf}
            beforeOldest={<OlderMessages group={open} />}
            afterNewest={chat && <PendingAttachments scope={chat} />}
            onScroll={reading.onScroll}
            onUserScroll={isScrolling => {
              if (isScrolling) find.stop();
              reading.onUserScroll(isScrolling);
            }}
            onOldestNear={reading.onOldestNear}
            onTouchEnd={composer.putAway}
          />
        </ChatMediaGallery>
      </ConversationVoicePlaybackProvider>
    </GroupRowContext.Provider>
  );

  return (
    <ChatFrame
      frame={frame}
      scope={`group:${groupId}`}
      wallpaper={useGroupWallpaper(hub, group)}
      onWallpaper={
        canWrite && canManageGroup(group, own)
          ? async wallpaper => void (await hub?.update(groupId, { wallpaper }))
          : undefined
      }
      timeline={timeline}
      search={search}
      formatDay={labels.label}
      isBottomHeld={isSelecting || composer.isEmojiOpen || isVoiceBusy}
      isBottomFull={composer.isEmojiOpen || isSelecting}
      isCovered={isChatCovered || isWindowOpen || actions.covered || isVoiceBusy || attaching !== undefined}
      onShowNewest={() => showNewest(true)}
      header={
        <GroupHeader
          group={group}
          typing={typing.peers}
          nameOf={nameOf}
          isSearchOpen={search.open}
          canSearch={isVisible && !isSelecting && !isVoiceBusy}
          onBack={onBack}
          onProfile={
            open.canRead
              ? () => {
                  input.current?.blur();
                  setSettingsOpen(true);
                }
              : undefined
          }
          onSearch={() => {
            composer.setEmojiOpen(false);
            search.show();
          }}
        />
      }
      bottom={
        <>
          {failure && <FailurePlate>{t(failure)}</FailurePlate>}
          {ending && ending !== readOnly && <StatePlate>{t(ending)}</StatePlate>}
          {actions.notice !== '' && <StatePlate>{actions.notice}</StatePlate>}
          {isSelecting ? (
            <MessageSelectionToolbar actions={actions} />
          ) : (
            <ChatComposer
              composer={composer}
              canWrite={canWrite}
              placeholder={t(readOnly || (group ? 'Сообщение' : 'Подключаем…'))}
              hasReels
              reply={actions.reply}
              replyAuthor={actions.reply ? nameOf(actions.reply.author) : ''}
              onCancelReply={() => actions.setReply(undefined)}
              onFocus={() => showNewest(false)}
            />
          )}
        </>
      }
    >
      {isSettingsOpen && open.canRead && (
        <GroupSettings
          groupId={groupId}
          onClose={() => setSettingsOpen(false)}
          onExit={onLeft}
          onForward={actions.beginForward}
          onLocate={openQuote}
          onError={setError}
        />
      )}
      {shownMember !== undefined && hub && (
        <GroupContactDetails
          key={shownMember}
          hub={hub}
          groupId={groupId}
          publicKey={shownMember}
          name={nameOf(shownMember)}
          onClose={() => setShownMember(undefined)}
          onError={setError}
        />
      )}
      {reported !== undefined && hub && (
        <GroupReportUser
          key={reported}
          hub={hub}
          groupId={groupId}
          publicKey={reported}
          name={nameOf(reported)}
          onClose={() => setReported(undefined)}
        />
      )}
      <GroupMessageMenu actions={actions} chat={chat} groupId={groupId} nameOf={nameOf} formatDay={labels.label} />
      {attaching && chat && (
        <ChatAttachmentSheet
          isReel={attaching === 'reel'}
          chat={chat}
          hasContacts
          actions={actions}
          onQueued={() => showNewest(true)}
          onClose={() => composer.attach()}
        />
      )}
    </ChatFrame>
  );
}

/** The photos of an album are seen one by one. */
function partsOf(row: Row, index: number): VisibilityCandidate[] {
  if (row.kind === 'event') return [];
  return (row.album ?? [row.message]).map(message => ({
    key: groupMessageKey(message),
    index,
    time: message.time,
    media: !!(message.attachment || message.voice),
  }));
}

const keyOfRow = ({ key }: Row) => key;
const drawRow = (row: Row) => <GroupRow row={row} />;
