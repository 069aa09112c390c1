/*
 * Draws one row of a group's chat: an optional day label, then a notice about membership or a
 * message. A message is a single bubble or an album, with the author's avatar beside it when it is
 * from somebody else. Everything that rows share, such as names, actions and the right to write,
 * comes from the row context, so a row itself carries just its own data. Both kinds of bubble take
 * their author's name and colour from one hook.
 */
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import type { MembershipNotice } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { canMakeCleanCopies } from '@/native/clean-copy';
import { MessageSendRetry } from '@/screens/chat/notices/send-retry';
import { tileBindings } from '@/screens/chat/timeline/album-tile';
import { FoundFrame } from '@/screens/chat/timeline/found-frame';
import type { MessageBubbleProps } from '@/screens/message/bubble/bubble-props';
import { MessageBubble } from '@/screens/message/bubble/message-bubble';
import { useToolMessage } from '@/screens/message/bubble/tool-message';
import { styles as dayStyles } from '@/screens/message/days/scroll-day';
import { MessageInteraction } from '@/screens/message/press/message-interaction';
import { PlainPress } from '@/ui/kit/light/plain-press';
import { PlainView } from '@/ui/kit/light/plain-view';
import { Avatar } from '@/ui/kit/people/avatar';
import { useCancelBackgroundHold } from '@/ui/kit/people/background-hold';
import { groupMemberColor } from '@/ui/kit/people/member-color';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import type { GroupMessageRow, GroupRow as Row } from './group-rows';
import { reactionCounts } from './reaction-counts';
import { useRowContext } from './row-context';

/** One row of a group's chat. */
export const GroupRow = memo(function GroupRow({ row }: { row: Row }) {
  // The labels come from the context and not from the row, so a change in them reaches rows whose
  // own object has stayed the same.
  const { labels } = useRowContext();
  return (
    <PlainView style={styles.row}>
      {row.isFirstOfDay && <SectionText style={dayStyles.dayChip}>{labels.label(row.time)}</SectionText>}
      {row.kind === 'event' ? <Notice notice={row.event} /> : <Message row={row} />}
    </PlainView>
  );
});

function Notice({ notice: { kind, name } }: { notice: MembershipNotice }) {
  // Any kind other than 'left' is told as a removal by an administrator, so a further kind would
  // need a case of its own.
  const text =
    kind === 'left' ? 'Пользователь {0} покинул общий чат' : 'Администратор удалил пользователя {0} из общего чата';
  return <SectionText style={[dayStyles.dayChip, styles.notice]}>{t(text, [name])}</SectionText>;
}

function Message({ row }: { row: GroupMessageRow }) {
  const { message, isFound } = row;
  const own = message.from === 'me';
  // A wide message may fill the line. Its style stands last in the list below, so its 100%
  // replaces the 86% of the body.
  const { isWide } = useToolMessage(message);
  return (
    <PlainView style={[styles.line, own && styles.own]}>
      {!own && <Author message={message} />}
      <PlainView style={[styles.body, own && styles.ownBody, isWide && styles.wide]}>
        {row.album ? <Album row={row} photos={row.album} /> : <Single row={row} />}
        {isFound && <FoundFrame />}
      </PlainView>
    </PlainView>
  );
}

function Author({ message: { author, authorName } }: { message: GroupMessage }) {
  const { people, nameOf, actions, isSelecting } = useRowContext();
  const cancelBackgroundHold = useCancelBackgroundHold();
  // The name that came with the message helps when the author is neither a member nor a contact
  // any more.
  const name = nameOf(author, authorName);
  return (
    <PlainPress
      accessibilityRole="button"
      accessibilityLabel={t('Меню участника {0}', [name])}
      disabled={isSelecting}
      onPressIn={cancelBackgroundHold}
      onPress={() => actions.openMember(author)}
      style={styles.author}
    >
      <Avatar name={name} photo={people[author]?.photo} size={chatUiSize(26)} />
    </PlainPress>
  );
}

/** What every bubble of a group shows of its author. */
function useAuthorProps(message: GroupMessage): Partial<MessageBubbleProps> {
  // The colour of the current member comes first, then the one sent with the message, then 0. As
  // `??` passes over null and undefined alone, a member's colour 0 stands even if the message says
  // 3; a contact who is no member has none, so there the 3 is used.
  const { chat, people, nameOf, actions } = useRowContext();
  const { author, authorName, authorColorIndex, replyTo } = message;
  return {
    compact: true,
    mediaSource: chat,
    authorName: nameOf(author, authorName),
    authorColor: groupMemberColor(people[author]?.colorIndex ?? authorColorIndex ?? 0),
    resolveAuthorName: nameOf,
    onQuotePress: replyTo && (() => actions.openQuote(replyTo)),
  };
}

function Single({ row }: { row: GroupMessageRow }) {
  const { message, isSelected, isSending, error } = row;
  const { actions, own, canWrite, isSelecting } = useRowContext();
  const author = useAuthorProps(message);
  const { press } = useToolMessage(message);
  const { from, attachment, voice, location, sharedContact } = message;
  // Decides the short press. A press from useToolMessage goes first; otherwise plain text of a
  // peer opens its author, while one's own text and anything with an attachment, voice, location
  // or contact gets no handler.
  const isText = !attachment && !voice && !location && !sharedContact;
  const showAuthor = () => actions.openMember(message.author);
  // Undefined handlers switch actions off: there is no reply without the right to write, after a
  // secureFailure or during selection. The retry stands outside the interaction, for one's own
  // pending messages without such a failure.
  return (
    <>
      <MessageInteraction
        ref={actions.measure(row.key)}
        onOpen={preview => actions.open(message, preview)}
        selecting={isSelecting}
        selected={isSelected}
        onShortPress={press ?? (isText && from === 'peer' ? showAuthor : undefined)}
        onReply={canWrite && !message.secureFailure && !isSelecting ? () => actions.answer(message) : undefined}
        onExit={actions.exit}
      >
        <MessageBubble
          {...author}
          message={message}
          selected={isSelected}
          groupReactions={reactionCounts(message, own)}
          onReactionPress={emoji => actions.showReactionPeople(message, emoji)}
          onAuthorPress={isSelecting ? undefined : showAuthor}
          onCleanCopy={canWrite && canMakeCleanCopies() ? () => actions.cleanCopy(message) : undefined}
        />
      </MessageInteraction>
      {canWrite && from === 'me' && message.status === 'pending' && !message.secureFailure && (
        <MessageSendRetry retry={() => actions.retry(message)} error={error} sending={isSending} />
      )}
    </>
  );
}

/** Photos that were sent together: each is a message to press and to answer. */
function Album({ row: { message }, photos }: { row: GroupMessageRow; photos: readonly GroupMessage[] }) {
  // The author's name, colour and quote come from the row's message, which stands for the whole
  // album; reactions and presses belong to each photo.
  const { chat, actions, own, canWrite } = useRowContext();
  return (
    <MessageBubble
      {...useAuthorProps(message)}
      message={message}
      imageAlbum={photos}
      albumTileProps={tile => {
        // The cast relies on the bubble handing back the entries of `imageAlbum`, which are group
        // messages.
        const photo = tile as GroupMessage;
        return {
          ...tileBindings(photo, { chat, actions, canWrite }),
          reactions: reactionCounts(photo, own),
          // Bound to the photo and not to the row's message, so the people shown are those who
          // reacted to this very tile.
          onReactionPress: emoji => actions.showReactionPeople(photo, emoji),
        };
      }}
    />
  );
}

/**
 * Percentages count from the width of the line, so 86% leaves room for the avatar beside a bubble.
 * The author's press area is at least 32 by 36 around an avatar of 26, which sits at its foot,
 * level with the bottom of the bubble.
 */
const styles = StyleSheet.create({
  // The sign of a selected message reaches above it, and the list cuts off what leaves a row.
  row: {
    gap: chatUiSize(8),
    paddingHorizontal: chatUiSize(10),
    paddingTop: chatUiSize(8),
    paddingBottom: chatUiSize(4),
  },
  notice: { maxWidth: '90%', textAlign: 'center' },
  line: { flexDirection: 'row', alignItems: 'flex-end', gap: chatUiSize(4) },
  own: { justifyContent: 'flex-end' },
  author: { minWidth: chatUiSize(32), minHeight: chatUiSize(36), justifyContent: 'flex-end' },
  body: { maxWidth: '86%', flexShrink: 1, gap: chatUiSize(5), alignItems: 'flex-start' },
  ownBody: { alignItems: 'flex-end' },
  wide: { maxWidth: '100%' },
});
