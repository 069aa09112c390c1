/*
 * Lets people pick one chat and sends it the bare photo. A press on a row changes the selected
 * ids, from which the target is worked out at each render; the send button hands that target to
 * `forwardPhotoOnly`. While this waits, a check looks at the chats as they are by then, and a
 * failure is shown above the button. The look decides where the preview stands and how rows, faces
 * and marks are drawn.
 */
import { type ReactNode, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { toggleTogetherRecipient, validTogetherRecipients } from '../recipients/recipients';
import { type TogetherSource, useTogetherSourceGetter, useTogetherSources } from '../recipients/sources';
import { forwardPhotoOnly } from './forward-photo';
import { usePhotoPointLook } from './look/appearance';
import { PhotoPointAction } from './look/controls';
import { PhotoPointIcon } from './look/icon';
import { PhotoPointSurface } from './look/surface';
import { Photo } from './photo';

type PhotoPointForwardProps = {
  entry: ToolEntry;
  /** The chat that has the photo. */
  source: OpenChat;
  /**
   * Called when people close the screen, and also after the photo has been sent.
   */
  onClose: () => void;
};

/** Sends a photo that people ask about to another chat, and nothing of what they said. */
export function PhotoPointForward({ entry, source, onClose }: PhotoPointForwardProps) {
  const { forward: look, ink, muted, titleFont } = usePhotoPointLook();
  const chats = useTogetherSources();
  // `chats` belongs to one render and grows old during a wait; this getter gives the present ones
  // to the check in `send`.
  const currentChats = useTogetherSourceGetter();
  const [selected, select] = useState<readonly string[]>([]);
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  const isShown = useShown();
  // Taken from the ids that still hold for the present chats. If the selected chat drops out,
  // `target` is undefined and the button is disabled.
  const [target] = validTogetherRecipients(selected, chats);

  const send = ({ id, chat }: TogetherSource) =>
    run(async () => {
      await forwardPhotoOnly(entry, source, chat, () => {
        // Runs before the photo is read and again after each wait for it. The same id isn't
        // enough: the entry must still be writable and have the very chat object that was chosen,
        // or else nothing is sent.
        const now = currentChats().find(each => each.id === id);
        if (!isShown.current || !now?.writable || now.chat !== chat)
          throw new Error('Чат или фотография больше недоступны.');
      });
      // The copy may be stored after people have left, and then there is nothing to close.
      if (isShown.current) onClose();
    }, setError);

  const title = t('Переслать только фото');
  // `look.preview` is either missing or names the place, so this one element is used above or
  // below the chats. Below, `inset` comes last and overrides the proportions: 424 wide less 22 on
  // both sides is 380, and 380 / 1.9 gives a height of 200.
  const preview = look.preview && (
    <Photo
      testID="photo-only-forward-preview"
      chat={source}
      message={entry.message}
      style={[styles.preview, look.preview === 'below' && styles.inset]}
    />
  );
  return (
    <PhotoPointSurface stage="forward" title={title} busy={isBusy} onClose={onClose}>
      <View style={[styles.header, look.header]}>
        {look.headerArt}
        {/* Else a browser draws it below the picture. */}
        <View>{look.tile ? <Tile {...look.tile}>{look.icon}</Tile> : look.icon}</View>
        <View style={styles.words}>
          <SectionText
            accessibilityRole="header"
            numberOfLines={1}
            adjustsFontSizeToFit
            minimumFontScale={0.76}
            style={[styles.title, { color: ink, fontSize: uiSize(look.titleSize), fontFamily: titleFont }]}
          >
            {title}
          </SectionText>
          <SectionText
            {...hintProps(t('В выбранный чат уйдёт только снимок. Отметки и комментарии останутся в обсуждении.'))}
            style={{ color: muted }}
          >
            {t('Без точек и комментариев.')}
          </SectionText>
        </View>
      </View>
      {look.preview === 'above' && (
        <>
          {preview}
          <SectionText style={[styles.heading, { color: ink }]}>{t('Кому отправить')}</SectionText>
        </>
      )}
      {chats.map(chat => (
        <ChatRow
          key={chat.id}
          source={chat}
          isChosen={selected.includes(chat.id)}
          isBusy={isBusy}
          onPress={() => select(toggleTogetherRecipient(selected, chat.id, false))}
        />
      ))}
      {!chats.length && (
        <SectionText style={{ color: muted }}>{t('Здесь появятся доступные контакты и чаты.')}</SectionText>
      )}
      {look.preview === 'below' && preview}
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={{ color: ink }}>
          {t(error)}
        </SectionText>
      )}
      <View style={styles.end}>
        {look.footArt}
        <PhotoPointAction
          id="photo-only-forward-send"
          label={t('Отправить')}
          primary
          disabled={isBusy || !target}
          run={() => target && void send(target)}
        />
      </View>
    </PhotoPointSurface>
  );
}

type ChatRowProps = { source: TogetherSource; isChosen: boolean; isBusy: boolean; onPress: () => void };

/**
 * One chat as a radio button, since a single one is sent to.
 */
function ChatRow({ source, isChosen, isBusy, onPress }: ChatRowProps) {
  const { id, name, writable } = source;
  const { forward: look, ink, accent, paper, line, selected, corner, titleFont } = usePhotoPointLook();
  const { people } = look;
  // Both cases block the press, but only a chat that can't be written to is faded; during sending
  // the rows keep their looks.
  const disabled = isBusy || !writable;
  return (
    <Pressable
      testID={`together-recipient-${id}`}
      {...choiceProps('radio', isChosen)}
      accessibilityLabel={name}
      disabled={disabled}
      onPress={onPress}
      style={[
        styles.row,
        {
          minHeight: uiSize(look.rowHeight),
          backgroundColor: isChosen ? selected : paper,
          borderWidth: isChosen ? look.line : 1,
          borderColor: isChosen ? accent : line,
          borderRadius: corner,
        },
        !writable && styles.faded,
      ]}
    >
      {'group' in people ? <Faces source={source} {...people} /> : <Sign source={source} ground={people.ground} />}
      <SectionText style={[styles.name, { color: ink, fontFamily: titleFont }]}>{name}</SectionText>
      {isChosen && <Mark />}
    </Pressable>
  );
}

/**
 * `group` and `person` are sizes of the faces, for a group chat and for a chat with one person.
 */
type FacesProps = { source: TogetherSource; group: number; person: number };

/** Of a group those of two others. */
function Faces({ source: { name, chat, participants }, group, person }: FacesProps) {
  // The participant with the chat's own key is left out. Of me, A, B and C, the faces of A and B
  // remain.
  const others = participants.filter(({ publicKey }) => publicKey !== chat.publicKey).slice(0, 2);
  // With nobody else there, the name of the chat stands in, so the row still has a picture.
  if (!others.length) return <Avatar name={name} size={43} />;
  return others.map(({ publicKey, name: face, photo }) => (
    <Avatar key={publicKey} name={face} photo={photo} size={chat.summary ? group : person} />
  ));
}

/**
 * The look's other way to begin a row: an icon in place of faces. Without a `ground` it stands
 * bare, with no tile behind it.
 */
function Sign({ source: { chat }, ground }: { source: TogetherSource; ground: string | undefined }) {
  const { ink } = usePhotoPointLook();
  const icon = <PhotoPointIcon name={chat.summary ? 'people' : 'person'} color={ink} />;
  // 26 is half of the tile's side of 52, which makes it a circle.
  return ground ? (
    <Tile ground={ground} corner={26}>
      {icon}
    </Tile>
  ) : (
    <View>{icon}</View>
  );
}

/**
 * The look gives either the word `ring` or an object with a ground and a corner for a tick. The
 * ring is 26 wide with borders of 2, so at a scale of 1 the dot of 12 has 5 free on each side.
 */
function Mark() {
  const { forward: look, accent, onAccent } = usePhotoPointLook();
  const { mark } = look;
  return mark === 'ring' ? (
    <View style={[styles.mark, styles.ring, { borderColor: accent }]}>
      <View style={[styles.dot, { backgroundColor: accent }]} />
    </View>
  ) : (
    <View style={[styles.mark, { backgroundColor: mark.ground, borderRadius: uiSize(mark.corner) }]}>
      <SectionText style={{ color: onAccent }}>✓</SectionText>
    </View>
  );
}

/**
 * `corner` is given before scaling; `Tile` passes it through `uiSize`, so callers mustn't do that
 * themselves.
 */
type TileProps = { ground: string; corner: number; children: ReactNode };

function Tile({ ground, corner, children }: TileProps) {
  return <View style={[styles.tile, { borderRadius: uiSize(corner), backgroundColor: ground }]}>{children}</View>;
}

/**
 * `end` grows to fill what is left and puts its content at the bottom, so the send button stays
 * low even with few chats. `overflow` in `header` cuts off art that reaches past it, and
 * `minWidth: 0` lets a long name shrink instead of pushing the mark out of the row.
 */
const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(84),
    padding: uiSize(12),
    overflow: 'hidden',
  },
  tile: { width: uiSize(52), height: uiSize(52), alignItems: 'center', justifyContent: 'center' },
  words: { flex: 1, gap: uiSize(3) },
  title: { fontWeight: '700' },
  heading: { fontSize: uiSize(16), fontWeight: '700' },
  preview: { aspectRatio: 2.05, borderRadius: 12 },
  inset: { aspectRatio: 1.9, marginHorizontal: 22 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    paddingHorizontal: uiSize(12),
  },
  faded: { opacity: 0.48 },
  name: { flex: 1, minWidth: 0, fontSize: uiSize(18), fontWeight: '700' },
  mark: {
    width: uiSize(26),
    height: uiSize(26),
    alignItems: 'center',
    justifyContent: 'center',
  },
  ring: { borderWidth: 2, borderRadius: uiSize(26) },
  dot: { width: uiSize(12), height: uiSize(12), borderRadius: uiSize(6) },
  end: { flexGrow: 1, justifyContent: 'flex-end', minHeight: uiSize(120) },
});
