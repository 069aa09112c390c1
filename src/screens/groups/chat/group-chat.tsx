/*
 * Draws the chat of one group and ties its parts together. The opened group goes into the view,
 * whose tools decide which messages are left; these become the rows of the timeline and the base
 * for reading, late messages and the search for a message. Rows take their shared data and actions
 * from a context. Failures of several sources end in one plate, and the end of membership, noticed
 * here or reported by a window, goes back through one guarded callback.
 */
import { useEffect, useMemo, useRef } from 'react';
import { AUDIENCE_CHANGED } from '@/chat/groups/conversation/errors';
import { isUnread } from '@/chat/groups/conversation/unread';
import { canManageGroup, groupLifecycleLabel } from '@/chat/groups/members/access';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { groupTitle } from '@/model/messages/groups/group-record';
import { lateInGroup } from '@/model/messages/late-messages';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { useGroupMessageActions } from '@/screens/actions/group/group-actions';
import { GroupMessageMenu } from '@/screens/actions/group/group-overlays';
import type { GrowingMessageInputHandle } from '@/screens/chat/composer/growing-input';
import { useChatTyping } from '@/screens/chat/composer/use-typing';
import { ChatFrame, ChatTimeline } from '@/screens/chat/frame/chat-frame';
import { useChatView } from '@/screens/chat/frame/use-chat-view';
import { FailurePlate, StatePlate } from '@/screens/chat/notices/notice-plates';
import { PendingAttachments } from '@/screens/chat/notices/pending-attachments';
import type { VisibilityCandidate } from '@/screens/chat/timeline/row-visibility';
import { useMissed } from '@/screens/chat/timeline/use-missed';
import { useUntoldFailure } from '@/screens/chat/timeline/use-sending-of';
import { useChatDayLabels } from '@/screens/message/days/use-day-labels';
import type { GroupChatProps } from '@/screens/shell/screen-properties';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { SectionTypography } from '@/ui/kit/text/section-text';
import { AudienceQuestion, unlessAsked } from './audience-question';
import { useFindMessage } from './find-message';
import { GroupHeader } from './group-header';
import { useGroupReading } from './group-reading';
import { GroupRow } from './group-row';
import type { GroupRow as Row } from './group-rows';
import { GroupWindows, useGroupWindows } from './group-windows';
import { OlderMessages } from './older-messages';
import { useMemberList, useNames, useShownPeople } from './people';
import { type GroupRowActions, type GroupRows, GroupRowsProvider } from './row-context';
import { useGroupRows } from './use-group-rows';
import { useGroupWallpaper } from './use-group-wallpaper';
import { type OpenGroup, useOpenGroup } from './use-open-group';

/** The chat of a group. */
export function GroupChat({ groupId, onBack }: GroupChatProps) {
  // Opened above the keyed Chat: a new contextKey builds the chat below afresh, with its refs,
  // windows and passing error, while this hook lives on.
  const group = useOpenGroup(groupId);
  const isShown = useShown();
  const leave = useSteadyHandler(() => {
    // The user may be in another chat by now.
    if (isShown.current) onBack();
  });
  return (
    <SectionTypography enabled>
      {/* Who was removed and comes back finds nothing of before. */}
      <Chat key={group.chat?.contextKey} groupId={groupId} group={group} onBack={onBack} onLeft={leave} />
    </SectionTypography>
  );
}

type ChatProps = GroupChatProps & { group: OpenGroup; onLeft: () => void };

/**
 * The prop `group` becomes `open`, since the record of the group lies inside it under the same
 * name and may still be undefined. The hooks build on each other from here on: view, then rows,
 * then find and reading.
 */
function Chat({ groupId, onBack, onLeft, group: open }: ChatProps) {
  const { hub, chat, group, messages, canWrite, canRead } = open;
  const own = hub?.publicKey ?? '';
  const shownPeople = useShownPeople(group);
  const nameOf = useNames(chat, shownPeople);

  const windows = useGroupWindows();
  const [error, setError] = usePassingText();

  const input = useRef<GrowingMessageInputHandle>(null);
  const actions = useGroupMessageActions({
    chat,
    messages,
    isReadOnly: !canWrite,
    // The ref is read when the timer runs, after the current handler is done, so an input that has
    // gone by then is simply skipped.
    focusComposer: () => setTimeout(() => input.current?.focus()),
    onReport: ({ author }: GroupMessage) => windows.report(author),
  });
  const isSelecting = actions.selection.isOpen;
  const typing = useChatTyping(
    hub?.api,
    useMemo(() => ({ groupId }), [groupId]),
    canWrite,
  );
  // While messages are being selected the view gets canRead as false. Reading and missed messages
  // further down take the plain canRead and add view.isFree themselves.
  const view = useChatView({
    chat,
    owner: hub?.publicKey,
    target: `group:${groupId}`,
    name: group ? groupTitle(group, own) : '',
    people: useMemberList(group, shownPeople, nameOf),
    nameOf,
    messages,
    actions,
    input,
    typing,
    isWindowOpen: windows.isOpen,
    canWrite,
    canRead: canRead && !isSelecting,
    hasTools: true,
    // `find` and `reading` are constants declared further down, so the view may call these
    // handlers once the render has passed them; a call from within useChatView itself would throw.
    showMessage: key => find.show(key),
    showQuoted: quoted => void find.open(quoted),
    onLeavePlace() {
      reading.stop();
      find.stop();
    },
    onFailure: setError,
    onBack,
  });
  const { frame, composer, search } = view;
  // Built from the messages that the tools leave, not from all. Reading gets the same list as
  // `shown`, so its first message is also the oldest one the user can scroll to.
  const rows = useGroupRows({
    open,
    messages: view.tools.left,
    found: search.key,
    selected: actions.selection.keys,
    isSelecting,
  });
  const find = useFindMessage({
    chat,
    list: frame.list,
    rows,
    showHidden: view.tools.showHidden,
    onFailure: setError,
  });
  // Settings alone do not make the chat count as hidden here, but a shown or reported member does.
  // Marking as read asks for more: a free view and no attaching in progress.
  const reading = useGroupReading({
    group: open,
    shown: view.tools.left,
    isVisible: view.isInFront && !windows.isMemberShown,
    canRead: view.isFree && !composer.attaching && canRead,
    seen: frame.seen,
    onFailure: setError,
  });
  // The memo keeps the same array of keys while the messages left are the same. With the chat
  // covered or unreadable, useMissed gets undefined instead.
  const late = useMemo(() => lateInGroup(view.tools.left).filter(isUnread).map(groupMessageKey), [view.tools.left]);
  const missed = useMissed(canRead && view.isFree ? late : undefined, frame.seen);

  // Also when the answer to it got lost, or the user left on another device.
  const hasLeft = group?.state === 'left' && !canRead;
  // State 'left' is not enough to close the chat: as long as canRead holds, the history stays
  // open. The effect also runs on mount, so opening a group that was left elsewhere goes straight
  // back.
  useEffect(() => {
    if (hasLeft) onLeft();
  }, [hasLeft, onLeft]);
  const openMessage = useSteadyHandler((message: GroupMessage, preview?: () => void) => {
    // The touch was for the panel.
    if (composer.isEmojiOpen) composer.putAway();
    else view.rowActions.open(message, preview);
  });
  // The composer gives up focus first, so that the keyboard does not stay up under the member's
  // window.
  const openMember = useSteadyHandler((publicKey: string) => {
    input.current?.blur();
    windows.showMember(publicKey);
  });
  // Taken out so that the memo below depends on this one function and not on the whole actions
  // object.
  const { showReactionPeople } = actions;
  // Later keys win: the spread brings the general actions of the view, and those of the group then
  // replace `open` and `retry`.
  const rowActions = useMemo<GroupRowActions>(
    () => ({
      ...view.rowActions,
      ...{ open: openMessage, showReactionPeople, openMember },
      // A rejected retry goes to unlessAsked, so the retry button gets the outcome of that and not
      // the raw rejection.
      retry: message => view.rowActions.retry(message).catch(unlessAsked),
    }),
    [view.rowActions, openMessage, showReactionPeople, openMember],
  );
  const labels = useChatDayLabels();
  // Each consumer of a React context draws again when the value gets a new identity, even inside a
  // memoized row. Without this memo, every render of the chat would redraw all mounted rows.
  const rowContext = useMemo<GroupRows>(
    () => ({ chat, own, people: shownPeople, nameOf, labels, actions: rowActions, canWrite, isSelecting }),
    [chat, own, shownPeople, nameOf, labels, rowActions, canWrite, isSelecting],
  );
  const ending = groupLifecycleLabel(group);
  // False while the user can write, or cannot read at all. The text serves as the placeholder, and
  // the plate for `ending` is left out when it would say the same.
  const readOnly = canRead && !canWrite && 'Переписка доступна для чтения';
  const chatError = useUntoldFailure(open.chatError, chat, messages);
  // One failure shows at a time, the first visible one in this order. With both `error` and
  // `composer.error` set, the plate tells of `error` until it passes.
  const failure = [error, chatError, open.error, composer.error].map(visibleError).find(Boolean);

  const timeline = (
    <GroupRowsProvider value={rowContext}>
      <ChatTimeline
        view={view}
        rows={rows}
        keyOf={keyOfRow}
        draw={drawRow}
        partsOf={partsOf}
        source={chat}
        authorName={message => nameOf((message as GroupMessage).author)}
        beforeOldest={<OlderMessages group={open} />}
        afterNewest={
          chat && (
            <>
              {canWrite && <AudienceQuestion chat={chat} />}
              <PendingAttachments scope={chat} asked={AUDIENCE_CHANGED} />
            </>
          )
        }
        onScroll={reading.onScroll}
        onUserScroll={isScrolling => {
          // A scroll by the user ends the way to a found message. Reading hears of the start and
          // the end, and may begin its pass at the end.
          if (isScrolling) find.stop();
          reading.onUserScroll(isScrolling);
        }}
        onOldestNear={reading.onOldestNear}
      />
    </GroupRowsProvider>
  );

  // useGroupWallpaper is called inside this JSX, so no early return may come before it: React
  // needs the same hooks in every render.
  return (
    <ChatFrame
      view={view}
      scope={`group:${groupId}`}
      wallpaper={useGroupWallpaper(hub, group)}
      onWallpaper={
        canWrite && canManageGroup(group, own)
          ? async wallpaper => void (await hub?.update(groupId, { wallpaper }))
          : undefined
      }
      timeline={timeline}
      formatDay={labels.label}
      onShowMissed={missed ? () => find.show(missed) : undefined}
      header={
        <GroupHeader
          {...view.ways}
          group={group}
          typing={typing.peers}
          nameOf={nameOf}
          own={own}
          canSearch={view.isFree && !composer.isVoiceBusy}
          onProfile={
            canRead
              ? () => {
                  input.current?.blur();
                  windows.setSettingsOpen(true);
                }
              : undefined
          }
        />
      }
      notices={
        <>
          {failure && <FailurePlate>{t(failure)}</FailurePlate>}
          {ending && ending !== readOnly && <StatePlate>{t(ending)}</StatePlate>}
          {actions.work.notice !== '' && <StatePlate>{actions.work.notice}</StatePlate>}
        </>
      }
      placeholder={t(readOnly || (group ? 'Сообщение' : 'Подключаем…'))}
      hasReels
      hasContacts
    >
      <GroupWindows
        windows={windows}
        hub={hub}
        groupId={groupId}
        canRead={canRead}
        nameOf={nameOf}
        onExit={onLeft}
        onForward={actions.forwarding.beginForward}
        onLocate={view.locate}
        onError={setError}
      />
      <GroupMessageMenu actions={actions} chat={chat} groupId={groupId} nameOf={nameOf} formatDay={labels.label} />
    </ChatFrame>
  );
}

/** The photos of an album are seen one by one. */
function partsOf(row: Row, index: number): VisibilityCandidate[] {
  // Notices have nothing to be read, so they give no candidates. The photos of an album share the
  // index of their row: three photos in row 4 give three keys, each with index 4.
  if (row.kind === 'event') return [];
  return (row.album ?? [row.message]).map(message => ({
    key: groupMessageKey(message),
    index,
    time: message.time,
    media: !!(message.attachment || message.voice),
  }));
}

/**
 * This and drawRow stand outside the component, so the timeline gets the same functions in every
 * render.
 */
const keyOfRow = ({ key }: Row) => key;
const drawRow = (row: Row) => <GroupRow row={row} />;
