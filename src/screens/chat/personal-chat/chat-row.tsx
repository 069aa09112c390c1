/*
 * Draws a timeline row of a personal chat: a day chip where a new day starts, then an event or a
 * message. The row carries what differs between rows, such as selection, search hit, sending state
 * and error, while the contact, the labels and the actions come from the row context, so drawing
 * needs no props but the row. A message goes either to a single bubble with its gestures and the
 * notices below it, or to an album whose photos get their own bindings. The pieces hold no state
 * of their own here and hand presses on to the context's actions.
 */
import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/model/messages/message-records';
import { canMakeCleanCopies } from '@/native/clean-copy';
import { MessageBubble } from '@/screens/message/bubble/message-bubble';
import { useToolMessage } from '@/screens/message/bubble/tool-message';
import { styles as dayStyles } from '@/screens/message/days/scroll-day';
import { MessageInteraction } from '@/screens/message/press/message-interaction';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { CacheWarningAction } from '../notices/cache-warning-action';
import { MessageSendRetry } from '../notices/send-retry';
import { tileBindings } from '../timeline/album-tile';
import { FoundFrame } from '../timeline/found-frame';
import { CallNotice } from './call-row';
import { useRowContext } from './row-context';
import { isToldByTool, type MessageRow, type TimelineEvent, type TimelineRow } from './timeline-rows';

/** One row of a personal chat. */
export const ChatRow = memo(function ChatRow({ row }: { row: TimelineRow }) {
  const { labels } = useRowContext();
  return (
    <PlainView style={styles.row}>
      {row.isFirstOfDay && <SectionText style={dayStyles.dayChip}>{labels.label(row.time)}</SectionText>}
      {row.kind === 'event' ? <Event event={row.event} /> : <Message row={row} />}
    </PlainView>
  );
});

/**
 * isToldByTool narrows the event type: an event told by a tool brings its own card, and what
 * remains is a call log entry that CallNotice can take.
 */
function Event({ event }: { event: TimelineEvent }) {
  return isToldByTool(event) ? event.card() : <CallNotice log={event} />;
}

function Message({ row }: { row: MessageRow }) {
  // An album leaves through the return further down, so the hooks have to stay above it: React
  // needs the same hooks in the same order on each render.
  const { message, album, isSelected, isFound, isSending, error } = row;
  const { actions, contact, canMessage, isSelecting } = useRowContext();
  const { replyTo, from, status, deleted, secureFailure, mediaV2, mediaV2SendCancelled } = message;
  const { isWide, press } = useToolMessage(message);
  const isStopped = !!secureFailure || !!mediaV2SendCancelled;
  const own = from === 'me';
  // While messages are being selected there is no answering, and onReply is then undefined rather
  // than a function that does nothing.
  const canAnswer = canMessage && !deleted && !secureFailure && !isSelecting;
  if (album) return <Album row={row} photos={album} />;
  const bubble = (
    <MessageBubble
      message={message}
      peerKey={contact.publicKey}
      peerName={contact.name}
      selected={isSelected}
      showDeliveryStatus={contact.service !== 'support'}
      onQuotePress={replyTo && (() => actions.openQuote(replyTo))}
      onCleanCopy={canMessage && canMakeCleanCopies() ? () => actions.cleanCopy(message) : undefined}
    />
  );
  // The retry is for an own pending message in a loaded chat, unless it was deleted or stopped by
  // a failed protection or a cancelled media sending. testSlot is compared with undefined because
  // slot 0 would also be a test contact, and a plain truth test would take it for none.
  return (
    <>
      <MessageInteraction
        ref={own ? undefined : actions.measure(row.key)}
        onOpen={preview => actions.open(message, preview)}
        selecting={isSelecting}
        selected={isSelected}
        onShortPress={press}
        onReply={canAnswer ? () => actions.answer(message) : undefined}
        onExit={actions.exit}
        style={[own ? styles.ownMessage : styles.message, isWide && styles.wide]}
      >
        {bubble}
        {isFound && <FoundFrame />}
      </MessageInteraction>
      {contact.service === 'support' && !own && !deleted && !secureFailure && (
        <CacheWarningAction peer={contact.publicKey} messageId={message.id} style={[styles.message, styles.below]} />
      )}
      {own && status === 'pending' && canMessage && !deleted && !isStopped && contact.testSlot === undefined && (
        <MessageSendRetry
          retry={() => actions.retry(message)}
          error={error}
          sending={isSending}
          canResume={mediaV2?.state === 'open'}
          style={[styles.ownMessage, styles.below]}
        />
      )}
    </>
  );
}

/** Photos that were sent together: each is a message to press and to answer. */
function Album({ row, photos }: { row: MessageRow; photos: readonly ChatMessage[] }) {
  const { message, isFound } = row;
  const { chat, actions, contact, canMessage } = useRowContext();
  const { replyTo, from } = message;
  // A plain View stands here instead of MessageInteraction, since the presses belong to the single
  // photos through tileBindings. The quote and the side of the chat come from row.message, which
  // stands for the whole group.
  return (
    <View style={from === 'me' ? styles.ownMessage : styles.message}>
      <MessageBubble
        message={message}
        imageAlbum={photos}
        peerKey={contact.publicKey}
        peerName={contact.name}
        showDeliveryStatus={contact.service !== 'support'}
        onQuotePress={replyTo && (() => actions.openQuote(replyTo))}
        albumTileProps={photo => tileBindings(photo as ChatMessage, { chat, actions, canWrite: canMessage })}
      />
      {isFound && <FoundFrame />}
    </View>
  );
}

/**
 * In a style array the later entry wins, so `wide` must follow `message` or `ownMessage` to lift
 * the 86% limit. `below` takes 7 units back from the row's gap of 12, which leaves 5 between a
 * message and its notice before scaling.
 */
const styles = StyleSheet.create({
  // The sign of a selected message reaches above it, and the list cuts off what leaves a row.
  row: {
    gap: chatUiSize(12),
    paddingHorizontal: chatUiSize(12),
    paddingTop: chatUiSize(8),
    paddingBottom: chatUiSize(4),
  },
  message: { maxWidth: '86%', alignSelf: 'flex-start' },
  ownMessage: { maxWidth: '86%', alignSelf: 'flex-end' },
  wide: { maxWidth: '100%' },
  below: { marginTop: -chatUiSize(7) },
});
