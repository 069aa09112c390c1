/*
 * Builds the context menu of one message and hands its rows to `MessageContextMenu`. A staged
 * message gets a short menu and an early return; for the others the rows are pushed in the order
 * they appear, some left out and some only disabled, depending on the attachment, the written text
 * and what the chat permits. The rows do little themselves: they call `actions`, its `forwarding`
 * and `deletion`, or the system share, whose tasks run through the same `work` that supplies the
 * busy state and the error shown here.
 */
import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import { writtenText } from '@/model/activities/packet-text';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { useToolMessage } from '@/screens/message/bubble/tool-message';
import { type MessageAction, MessageContextMenu } from '@/screens/message/press/context-menu';
import type { ChatActions } from './chat-actions';
import { useMessageSystemShare } from './system-share';

type MessageMenuProps<Message extends AnyMessage> = {
  actions: ChatActions<Message>;
  message: Message;
  /** The own one. */
  reaction: ReactionValue | undefined;
  /** What only this kind of chat has. */
  more?: readonly MessageAction[];
};

/** What can be done with one message. */
export function MessageMenu<Message extends AnyMessage>({
  actions,
  message,
  reaction,
  more = [],
}: MessageMenuProps<Message>) {
  const { attachment } = message;
  const { menuRows = [] } = useToolMessage(message);
  const { work, forwarding, deletion } = actions;
  const { isBusy, error } = work;
  const system = useMessageSystemShare(actions, message);
  // Calls nothing yet: on a press the menu closes first and `run` follows, so closing can't undo
  // what `run` has opened.
  const afterwards = (run: () => void) => () => {
    actions.close();
    run();
  };
  const copy: MessageAction = {
    title: t('Копировать текст'),
    icon: 'copy',
    run: () => void actions.copy([message]),
  };
  const remove = (run: () => void): MessageAction => ({ title: t('Удалить'), icon: 'trash', danger: true, run });
  // The hooks have to stand above this return: a message may stop being staged while its menu is
  // open, and React needs the same hooks in each render.
  if (work.isStaged(message)) {
    const rows = [copy, remove(() => void actions.takeBack(message))];
    return <MessageContextMenu actions={rows} showReactions={false} busy={isBusy} error={error} />;
  }
  const rows: MessageAction[] = [];
  if (actions.openMedia && attachment?.kind !== 'image') {
    const [title, icon] =
      attachment?.kind === 'file' ? (['Открыть файл', 'file'] as const) : (['Открыть видео', 'video'] as const);
    rows.push({ title: t(title), icon, run: afterwards(actions.openMedia) });
  }
  rows.push({
    title: t('Ответить'),
    icon: 'reply',
    disabled: actions.isReadOnly,
    run: () => actions.answerMessage(message),
  });
  // A photo gets no row for copying, even with written text.
  if (attachment?.kind !== 'image' && writtenText(message)) rows.push(copy);
  if (forwarding.canForward([message])) {
    rows.push(
      { title: t('Переслать'), icon: 'forward', run: () => forwarding.beginForward([message]) },
      {
        title: secondMeanings.share[language()],
        icon: 'envelope',
        disabled: !system.canShare,
        run: () => void system.share(),
      },
    );
  }
  if (attachment || message.voice) {
    rows.push({ title: t('Сохранить'), icon: 'arrowDown', disabled: !system.canSave, run: () => void system.save() });
  }
  // Rows of a tool are wrapped to close the menu; those in `more` are taken as they are, so
  // closing is up to them.
  rows.push(
    ...menuRows.map(row => ({ ...row, run: afterwards(row.run) })),
    ...more,
    { title: t('Выбрать'), icon: 'select', run: actions.select, separate: true },
    remove(() => deletion.beginDelete([message])),
  );
  return (
    <MessageContextMenu
      actions={rows}
      reaction={reaction}
      onReact={actions.react}
      showReactions={!actions.isReadOnly}
      busy={isBusy}
      error={error || t(system.error)}
    />
  );
}
