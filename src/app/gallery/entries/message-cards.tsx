/*
 * Shows messages that carry more than text: a shared contact, a plan, a bag, held objects, and
 * attachments in several download states. Encoders and hold turn the activities into message text,
 * and cardOf, passed down through ToolMessageContext, is there to turn such messages into cards.
 * Two media sources stand behind the attachments: one never answers and the other rejects, so no
 * real file is needed.
 */
import { StyleSheet, View } from 'react-native';
import type { Attachment } from '@/core/formats/attachment';
import { retiredToolMessage } from '@/features/retired-tools/retired-tools';
import { encodeAgreement } from '@/model/activities/agreement';
import { encodeHandoff } from '@/model/activities/handoff';
import type { AnyMessage, ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from '@/screens/message/bubble/message-bubble';
import { ToolMessageContext } from '@/screens/message/bubble/tool-message';
import { MessageInteraction } from '@/screens/message/press/message-interaction';
import type { GalleryEntry } from '../entries';

const ANNA = 'a'.repeat(64);
const BORIS = 'b'.repeat(64);

let count = 0;
/**
 * The count rises once per message at load, so ids follow the order in which the lists are built
 * and not the order on screen: the album is built last, with counts 13 to 15, yet is shown first.
 */
const message = (from: 'me' | 'peer', text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id: String(++count).padStart(32, '0'),
  from,
  text,
  time: Date.UTC(2026, 11, 24, 18, count),
  status: 'delivered',
  ...rest,
});

/**
 * The mime type follows from the kind, and anything but image and video becomes a PDF. Fields in
 * more are spread last, so they can add a caption or replace a default.
 */
const file = (kind: Attachment['kind'], name: string, more: Partial<Attachment> = {}): Attachment => ({
  name,
  mime: kind === 'image' ? 'image/jpeg' : kind === 'video' ? 'video/mp4' : 'application/pdf',
  bytes: 1_300_000,
  parts: 5,
  digest: 'c'.repeat(64),
  kind,
  ...more,
});

/** A chat whose media are never read. */
const source = {
  // The promise never settles, so a bubble that waits for its data stays in its waiting state for
  // as long as it is shown.
  attachmentData: () => new Promise<never>(() => {}),
  voiceData: () => new Promise<never>(() => {}),
};
/** One that has lost them. */
const emptySource = {
  // The rejection is made at the call and not at load, so each reader gets its own promise and
  // none is left unhandled before anyone asks.
  attachmentData: () => Promise.reject(new Error('Медиа больше недоступно.')),
  voiceData: () => Promise.reject(new Error('Медиа больше недоступно.')),
};

/**
 * Builds the message text of a held object: a readable line with the glyph, the note, an empty
 * line, then a tag with the packet as JSON. The shape travels in the packet, the glyph only in the
 * readable line.
 */
const hold = (shape: string, glyph: string) => {
  const packet = { v: 1, object: 'd'.repeat(32), turn: 0, parent: null, shape, note: 'Это тебе' };
  // The note appears here and again inside the packet, so change both together.
  return `Держи · Hold ${glyph}\nЭто тебе\n\n[RIVU:HOLD:1]${JSON.stringify(packet)}`;
};

/**
 * The encoded plan is used as the text of a message. Both root and previous are null and the
 * revision is 0, so it refers to no earlier plan.
 */
const plan = encodeAgreement({
  v: 1,
  kind: 'plan',
  root: null,
  previous: null,
  revision: 0,
  title: 'В субботу едем на озеро',
  details: '',
  participants: [ANNA, BORIS],
});
const bag = encodeHandoff({
  v: 1,
  kind: 'bag',
  title: 'Забрать пирог',
  note: 'Он уже оплачен',
  items: [{ id: 'e'.repeat(32), kind: 'file', label: 'Чек' }],
});

/**
 * The contact has empty text and lives in its own field, while the others are recognised by their
 * text alone.
 */
const personal: ChatMessage[] = [
  message('peer', '', { sharedContact: { name: 'Тётя Вера', publicKey: 'f'.repeat(64) } }),
  message('me', plan),
  message('peer', bag),
  message('peer', hold('paper', '▱')),
  message('me', hold('crumpled', '◈')),
  message('peer', hold('sun', '☀')),
];
/**
 * mediaDownload marks the first as pending and the next two as failed. The last has no such mark
 * but is one's own message with status 'sent'.
 */
const loading: ChatMessage[] = [
  message('peer', '', { attachment: file('image', 'a.jpg'), mediaDownload: 'pending' }),
  message('peer', '', { attachment: file('video', 'a.mp4', { roundVideo: true }), mediaDownload: 'failed' }),
  message('peer', '', { attachment: file('file', 'Билеты.pdf', { caption: 'На субботу' }), mediaDownload: 'failed' }),
  message('me', '', { attachment: file('image', 'b.jpg', { caption: 'Наш дом' }), status: 'sent' }),
];
/**
 * These have no download mark, so the loss shows only through the rejecting source. The long file
 * name tests how the bubble handles a title wider than itself.
 */
const lost: ChatMessage[] = [
  message('peer', '', { attachment: file('image', 'c.jpg') }),
  message('peer', '', { attachment: file('file', 'Очень длинное название файла с билетами на поезд и обратно.pdf') }),
];

/**
 * Three images share one album id, with captions № 0, № 1 and № 0. Spreading false adds nothing,
 * so only index 1 has a failed download and only index 2 carries a reaction.
 */
const album = [0, 1, 2].map(index =>
  message('peer', '', {
    attachment: file('image', 'd.jpg', { album: { id: 'a'.repeat(32), index, count: 3 }, caption: `№ ${index % 2}` }),
    ...(index === 1 && { mediaDownload: 'failed' }),
    ...(index === 2 && { reactions: { me: { emoji: '❤️', time: 1, id: 'd'.repeat(32) } } }),
  }),
);

const nothing = () => {};
/**
 * The context value takes a bare message, while retiredToolMessage takes an object holding it, so
 * this wraps one into the other.
 */
const cardOf = (message: AnyMessage) => retiredToolMessage({ message });

function Cards() {
  // The last image carries the whole album in a single bubble through imageAlbum, so the other two
  // get no bubble of their own. The exclamation mark tells the compiler that index 2 exists, which
  // holds as long as the album has three images.
  const bubbles = [
    { message: album[2]!, imageAlbum: album, mediaSource: emptySource },
    ...personal.map(each => ({ message: each, peerKey: BORIS })),
    ...lost.map(each => ({ message: each, mediaSource: emptySource })),
    ...loading.map(each => ({ message: each, mediaSource: source })),
  ];
  // The provider must enclose the bubbles, since a context value reaches only what is drawn
  // beneath it.
  return (
    <ToolMessageContext.Provider value={cardOf}>
      <View style={styles.chat}>
        {bubbles.map(props => (
          <View key={props.message.id} style={[styles.row, props.message.from === 'me' && styles.own]}>
            <MessageInteraction onOpen={nothing} selecting={false} selected={false}>
              <MessageBubble peerName="Борис" onCleanCopy={nothing} {...props} />
            </MessageInteraction>
          </View>
        ))}
      </View>
    </ToolMessageContext.Provider>
  );
}

const styles = StyleSheet.create({
  chat: { gap: 12, padding: 12, backgroundColor: '#35556e' },
  row: { maxWidth: '86%', alignSelf: 'flex-start' },
  own: { alignSelf: 'flex-end' },
});

export const entry: GalleryEntry = { title: 'Cards and media of messages', draw: Cards };
