/*
 * Picks the one layer that covers a group's chat, going by the state in `GroupMessageActions`. The
 * clean copy comes before the forward picker, that before the people sheet, and the focus window
 * with the menu or the deletion question comes last. The buttons call back into the actions, whose
 * new state then decides the next layer. Deletion also leans on the server's answer, which sets
 * both the choices and the explanation.
 */
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { t } from '@/core/i18n/language';
import type { GroupMessage } from '@/model/messages/message-records';
import { CleanCopyOverlay } from '@/screens/actions/forward/clean-copy-forward';
import { ForwardPicker } from '@/screens/actions/forward/forward-picker';
import { MessageDeletionMenu } from '@/screens/actions/shared/deletion-menu';
import { MessageFocusPreview } from '@/screens/actions/shared/focus-preview';
import { FocusWindow } from '@/screens/actions/shared/focus-window';
import { MessageMenu } from '@/screens/actions/shared/message-menu';
import type { MessageAction } from '@/screens/message/press/context-menu';
import { groupMemberColor } from '@/ui/kit/people/member-color';
import type { GroupMessageActions } from './group-actions';
import { PeopleSheet } from './people-sheet';

type GroupMessageMenuProps = {
  actions: GroupMessageActions;
  chat: GroupConversation | undefined;
  groupId: string;
  /** `known` is the name that came with the key. */
  nameOf: (publicKey: string, known?: string | null) => string;
  formatDay: (time: number) => string;
};

/** What lies over a group's chat while something is done with its messages. */
export function GroupMessageMenu({ actions, chat, groupId, nameOf, formatDay }: GroupMessageMenuProps) {
  const { work, menu, forwarding, close } = actions;
  const deleting = actions.deletion.messages;
  // A preview needs a single message: that of the menu, or the only one to be deleted. With 3 to
  // delete, `shown` is undefined and the window has no preview.
  const shown = menu ?? (deleting?.length === 1 ? deleting[0] : undefined);
  if (forwarding.cleanCopy.request) return <CleanCopyOverlay forward={forwarding.cleanCopy} />;
  if (forwarding.current) return <ForwardPicker actions={actions} from={{ kind: 'group', id: groupId }} />;
  if (actions.people) return <PeopleSheet actions={actions} nameOf={nameOf} formatDay={formatDay} />;
  // Past this check there is a menu or there are messages to delete, so `deleting!` below holds
  // whenever the menu is missing.
  if (!menu && !deleting) return null;
  // The `key` makes React build a new preview for another message instead of reusing the state of
  // the last one.
  return (
    <FocusWindow
      isOwn={shown?.from === 'me'}
      busy={work.isBusy}
      onClose={close}
      title={t(deleting ? 'Удалить сообщения?' : 'Действия с сообщением')}
      preview={
        shown && (
          <MessageFocusPreview
            key={shown.id}
            compact
            message={shown}
            mediaSource={chat}
            authorName={nameOf(shown.author)}
            authorColor={groupMemberColor(shown.authorColorIndex ?? 0)}
            resolveAuthorName={nameOf}
          />
        )
      }
    >
      {menu ? (
        <MessageMenu
          actions={actions}
          message={menu}
          reaction={actions.ownReaction}
          more={groupActions(actions, menu)}
        />
      ) : (
        <DeletionMenu actions={actions} messages={deleting!} />
      )}
    </FocusWindow>
  );
}

function groupActions(actions: GroupMessageActions, message: GroupMessage): MessageAction[] {
  const rows: MessageAction[] = [{ title: t('Кто прочитал'), icon: 'check', run: () => actions.showReaders(message) }];
  // `canReport` was worked out for the message in the menu, which is the same one that is passed
  // here.
  if (actions.canReport) {
    rows.push({ title: t('Пожаловаться'), icon: 'shield', danger: true, run: () => actions.report(message) });
  }
  return rows;
}

function DeletionMenu({ actions, messages }: { actions: GroupMessageActions; messages: readonly GroupMessage[] }) {
  const { work, deletion, deletionStatus, isReadOnly } = actions;
  const { answer, isLoading, recheck } = deletionStatus;
  // Without an answer both ways of deleting are held back, even the one on this device. Checking
  // again is offered only when there is neither an answer nor a question under way, as after a
  // failure. An error of the deletion itself goes before one of the status.
  return (
    <MessageDeletionMenu
      count={messages.length}
      canDeleteForAll={!isReadOnly && !!answer?.canDeleteForAll}
      meDisabled={!answer}
      busy={work.isBusy}
      error={work.error || deletionStatus.error}
      detail={isLoading ? t('Проверяем статус прочтения…') : detailOf(answer)}
      onRecheck={isLoading || answer ? undefined : recheck}
      onAll={() => void deletion.confirm('all')}
      onMe={() => void deletion.confirm('me')}
      onCancel={actions.close}
    />
  );
}

/**
 * Without a status, while nothing is known yet, the general explanation is used.
 */
function detailOf(status: GroupMessageActions['deletionStatus']['answer']): string {
  // They are on this device alone.
  if (status?.canDeleteForAll && !status.items.length) return '';
  const both = t('С сервера сообщения и файлы удалятся в обоих случаях. Для удаления нужно подключение к серверу.');
  // Too late means that deleting for all is refused and everybody has read the messages. A refusal
  // with `allRead` unset gets the general text, which names the conditions.
  const isTooLate = status && !status.canDeleteForAll && status.allRead;
  const who = isTooLate
    ? t('Среди выбранных сообщений есть прочитанные всеми. Доступно удаление у меня.')
    : t('У всех — убрать и у остальных после подключения. Доступно автору, пока не прочитали все получатели.');
  return `${both} ${who}`;
}
