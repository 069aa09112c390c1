/*
 * Shows message bubbles in the states a chat can give them: read, sent with a quote, with a
 * reaction, selected, emoji only, forwarded, pending, failed and right-to-left. The messages are
 * built once when the module loads, then Bubbles wraps each in a MessageInteraction and puts it on
 * the side of its sender. A compact bubble with an author name and an open context menu follow the
 * list.
 */
import { StyleSheet, View } from 'react-native';
import type { ChatMessage } from '@/model/messages/message-records';
import type { MessageBubbleProps } from '@/screens/message/bubble/bubble-props';
import { MessageBubble } from '@/screens/message/bubble/message-bubble';
import { MessageContextMenu } from '@/screens/message/press/context-menu';
import { MessageInteraction } from '@/screens/message/press/message-interaction';
import type { GalleryEntry } from '../entries';

/**
 * Made-up keys of 64 characters. BORIS is the peer of the chat and also the author of the quoted
 * message.
 */
const ANNA = 'a'.repeat(64);
const BORIS = 'b'.repeat(64);

/**
 * Shared by the calls of message, so ids and times rise together.
 */
let count = 0;
/**
 * The id is evaluated before the time, so both use the same count: the first message gets 31 zeros
 * and a 1, and the time 18:01 UTC on 24 December, as months count from 0. The rest is spread last
 * and may replace any field, such as status.
 */
const message = (from: 'me' | 'peer', text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id: String(++count).padStart(32, '0'),
  from,
  text,
  time: Date.UTC(2026, 11, 24, 18, count),
  status: 'delivered',
  ...rest,
});

const reply = {
  id: 'c'.repeat(32),
  author: BORIS,
  text: 'Приедете в субботу? Мама печёт пирог с яблоками, и кот соскучился.',
};

/**
 * Each entry is a set of bubble props and is spread after the defaults in Bubbles, so it wins over
 * them. The selected flag here reaches only the bubble; the MessageInteraction around it keeps
 * selected false.
 */
const bubbles: (Partial<MessageBubbleProps> & { message: ChatMessage })[] = [
  { message: message('peer', 'Привет!') },
  { message: message('me', 'Да', { readAt: 1 }) },
  { message: message('me', 'Уже собираемся, будем в субботу к обеду.', { status: 'sent', replyTo: reply }) },
  {
    message: message('peer', 'Вот рецепт: www.pirog.example/yabloki, там всё просто.', {
      reactions: { me: { emoji: '❤️', time: 1, id: 'd'.repeat(32) } },
    }),
  },
  { message: message('peer', 'Напишите, когда выедете из дома, я поставлю чайник') },
  { message: message('me', '👍'), selected: true },
  { message: message('me', '🎉🎉🎉') },
  { message: message('peer', 'Переслано от тёти', { forwarded: true }) },
  { message: message('me', 'Это сообщение ещё ждёт', { status: 'pending' }) },
  { message: message('me', 'Это уже не дойдёт', { status: 'pending', secureFailure: 'removed' }) },
  { message: message('peer', 'שלום, ברוכים הבאים') },
];

const nothing = () => {};

/**
 * The ids made at load serve as keys and stay the same across renders.
 */
function Bubbles() {
  return (
    <View style={styles.chat}>
      {bubbles.map(props => (
        <View key={props.message.id} style={[styles.row, props.message.from === 'me' && styles.own]}>
          <MessageInteraction onOpen={nothing} selecting={false} selected={false} onReply={nothing}>
            <MessageBubble peerKey={BORIS} peerName="Борис" onQuotePress={nothing} {...props} />
          </MessageInteraction>
        </View>
      ))}
      <MessageBubble
        message={message('peer', 'Кто идёт?')}
        compact
        authorName="Анна"
        authorColor="#c2185b"
        resolveAuthorName={() => ANNA}
      />
      <MessageContextMenu
        busy={false}
        error=""
        reaction="❤️"
        actions={[
          { title: 'Ответить', icon: 'reply', run: nothing },
          { title: 'Переслать', icon: 'forward', run: nothing },
          { title: 'Выбрать', icon: 'check', run: nothing, separate: true },
          { title: 'Удалить', icon: 'trash', run: nothing, danger: true },
        ]}
      />
    </View>
  );
}

/**
 * own follows row in the style array, so its flex-end replaces the flex-start for messages from
 * 'me'. The width limit of 86% holds for both sides.
 */
const styles = StyleSheet.create({
  chat: { gap: 12, padding: 12, backgroundColor: '#35556e' },
  row: { maxWidth: '86%', alignSelf: 'flex-start' },
  own: { alignSelf: 'flex-end' },
});

/**
 * Bubbles uses no hooks, so it can be given as draw directly.
 */
export const entry: GalleryEntry = { title: 'Bubbles of messages', draw: Bubbles };
