import { type ReactNode, useState } from 'react';
import { Image, Pressable, StyleSheet, View } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import type { ToolEntry } from '@/model/activities/packet-text';
import { artwork } from '@/platform/artwork';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { hintProps } from '@/ui/kit/controls/hint-props';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { toggleTogetherRecipient, validTogetherRecipients } from '../recipients/recipients';
import { type TogetherSource, useTogetherSourceGetter, useTogetherSources } from '../recipients/sources';
import { forwardPhotoOnly } from './forward-photo';
import { type PhotoPointStyle, type PhotoPointTheme, photoPointSerif, usePhotoPointStyle } from './look/appearance';
import { PhotoPointAction } from './look/controls';
import { PhotoPointIcon } from './look/icon';
import { PhotoPointSurface } from './look/surface';
import { Photo } from './photo';

type PhotoPointForwardProps = {
  entry: ToolEntry;
  /** The chat that has the photo. */
  source: OpenChat;
  onClose: () => void;
};

/** Sends a photo that people ask about to another chat, and nothing of what they said. */
export function PhotoPointForward({ entry, source, onClose }: PhotoPointForwardProps) {
  const style = usePhotoPointStyle();
  const look = looks[style.id];
  const chats = useTogetherSources();
  const currentChats = useTogetherSourceGetter();
  const [selected, select] = useState<readonly string[]>([]);
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  const isShown = useShown();
  const [target] = validTogetherRecipients(selected, chats);

  const send = ({ id, chat }: TogetherSource) =>
    run(async () => {
      await forwardPhotoOnly(entry, source, chat, () => {
        const now = currentChats().find(each => each.id === id);
        if (!isShown.current || !now?.writable || now.chat !== chat)
          throw new Error('Чат или фотография больше недоступны.');
      });
      if (isShown.current) onClose();
    }, setError);

  const title = t('Переслать только фото');
  const preview = look.preview && (
    <Photo
      testID="photo-only-forward-preview"
      chat={source}
      message={entry.message}
      style={[styles.preview, look.preview === 'below' && styles.inset]}
    />
  );
  return (
    <PhotoPointSurface stage="forward" title={title} busy={isBusy} onClose={onClose} backdrop={look.backdrop}>
      <View style={[styles.header, look.header]}>
        {look.headerArt}
        {/* Else a browser draws it below the picture. */}
        <View>{look.lead(style)}</View>
        <View style={styles.words}>
          <SectionText
            accessibilityRole="header"
            numberOfLines={1}
            adjustsFontSizeToFit
            minimumFontScale={0.76}
            style={[
              styles.title,
              { color: style.ink, fontSize: uiSize(look.titleSize), fontFamily: photoPointSerif(style.id) },
            ]}
          >
            {title}
          </SectionText>
          <SectionText
            {...hintProps(t('В выбранный чат уйдёт только снимок. Отметки и комментарии останутся в обсуждении.'))}
            style={{ color: style.muted }}
          >
            {t('Без точек и комментариев.')}
          </SectionText>
        </View>
      </View>
      {look.preview === 'above' && (
        <>
          {preview}
          <SectionText style={[styles.heading, { color: style.ink }]}>{t('Кому отправить')}</SectionText>
        </>
      )}
      {chats.map(chat => (
        <ChatRow
          key={chat.id}
          source={chat}
          style={style}
          isChosen={selected.includes(chat.id)}
          isBusy={isBusy}
          onPress={() => select(toggleTogetherRecipient(selected, chat.id, false))}
        />
      ))}
      {!chats.length && (
        <SectionText style={{ color: style.muted }}>{t('Здесь появятся доступные контакты и чаты.')}</SectionText>
      )}
      {look.preview === 'below' && preview}
      {error !== '' && (
        <SectionText accessibilityRole="alert" style={{ color: style.ink }}>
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

type ChatRowProps = {
  source: TogetherSource;
  style: PhotoPointStyle;
  isChosen: boolean;
  isBusy: boolean;
  onPress: () => void;
};

function ChatRow({ source, style, isChosen, isBusy, onPress }: ChatRowProps) {
  const { id, name, writable } = source;
  const look = looks[style.id];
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
          backgroundColor: isChosen ? style.selected : style.paper,
          borderColor: isChosen ? style.blue : style.line,
          borderRadius: style.radius,
        },
        isChosen && look.isOutlined && styles.outlined,
        !writable && styles.faded,
      ]}
    >
      {look.faces ? <Faces source={source} {...look.faces} /> : <Sign source={source} style={style} />}
      <SectionText style={[styles.name, { color: style.ink, fontFamily: photoPointSerif(style.id) }]}>
        {name}
      </SectionText>
      {isChosen && <Mark style={style} />}
    </Pressable>
  );
}

type FaceSizes = { group: number; person: number };

/** Of a group those of two others. */
function Faces({ source: { name, chat, participants }, group, person }: FaceSizes & { source: TogetherSource }) {
  const others = participants.filter(({ publicKey }) => publicKey !== chat.publicKey).slice(0, 2);
  if (!others.length) return <Avatar name={name} size={43} />;
  return others.map(({ publicKey, name: face, photo }) => (
    <Avatar key={publicKey} name={face} photo={photo} size={chat.summary ? group : person} />
  ));
}

function Sign({ source: { chat }, style: { id, ink } }: { source: TogetherSource; style: PhotoPointStyle }) {
  return (
    <View style={id === 'tracing' && [styles.tile, styles.round, { backgroundColor: '#e8e0ec' }]}>
      <PhotoPointIcon name={chat.summary ? 'people' : 'person'} color={ink} />
    </View>
  );
}

function Mark({ style: { id, blue, white } }: { style: PhotoPointStyle }) {
  if (id === 'lightbox') {
    return (
      <View style={[styles.mark, styles.round, { borderWidth: 2, borderColor: blue }]}>
        <View style={[styles.dot, { backgroundColor: blue }]} />
      </View>
    );
  }
  const backgroundColor = id === 'workshop' ? '#e76a0b' : blue;
  return (
    <View style={[styles.mark, id === 'tracing' && styles.round, { backgroundColor }]}>
      <SectionText style={{ color: white }}>✓</SectionText>
    </View>
  );
}

/** Where the looks differ. */
type ForwardLook = {
  titleSize: number;
  rowHeight: number;
  /** Beside the title. */
  lead: (style: PhotoPointStyle) => ReactNode;
  header?: object;
  /** Behind the title. */
  headerArt?: ReactNode;
  /** Behind the page. */
  backdrop?: ReactNode;
  /** Above the button. */
  footArt?: ReactNode;
  /** Where the photo stands among the chats; without it there is none. */
  preview?: 'above' | 'below';
  /** How large people are drawn; a sign takes their place. */
  faces?: FaceSizes;
  isOutlined?: boolean;
};

const art = (name: string) => artwork(`photo-point-reference/${name}`);
const tile = (children: ReactNode, more: object) => <View style={[styles.tile, more]}>{children}</View>;

const looks: { [theme in PhotoPointTheme]: ForwardLook } = {
  field: {
    titleSize: 22,
    rowHeight: 71,
    get backdrop() {
      return <Image source={art('field-outcome-backdrop')} resizeMode="stretch" style={styles.whole} />;
    },
    get footArt() {
      return <Image source={art('field-forward-grass')} resizeMode="contain" style={styles.grass} />;
    },
    header: { backgroundColor: '#f8edde8f', borderRadius: 12 },
    lead: ({ ink }) => tile(<Icon name="forward" size={40} color={ink} />, { backgroundColor: '#ecdec8' }),
    faces: { group: 39, person: 51 },
  },
  workshop: {
    titleSize: 24,
    rowHeight: 79,
    get backdrop() {
      return <Image source={art('workshop-forward-desk')} resizeMode="stretch" style={styles.desk} />;
    },
    lead: ({ blue }) =>
      tile(<PhotoPointIcon name="send" size={32} color={blue} />, {
        borderRadius: uiSize(33),
        backgroundColor: '#fff9ee',
      }),
    faces: { group: 39, person: 55 },
  },
  lightbox: {
    titleSize: 21,
    rowHeight: 54,
    get headerArt() {
      return <Image source={art('lightbox-outcome-header')} resizeMode="stretch" style={styles.whole} />;
    },
    // There its picture has something to show.
    header: { paddingRight: uiSize(62) },
    lead: ({ blue }) => <PhotoPointIcon name="target" size={28} color={blue} />,
    preview: 'above',
    isOutlined: true,
  },
  tracing: {
    titleSize: 24,
    rowHeight: 64,
    get headerArt() {
      return <Image source={art('tracing-paper')} resizeMode="stretch" style={[styles.whole, { opacity: 0.55 }]} />;
    },
    header: {
      borderWidth: 1,
      borderColor: '#fbf6ffd9',
      borderTopLeftRadius: 20,
      borderBottomRightRadius: 32,
      backgroundColor: '#f6eff6d9',
    },
    lead: ({ ink }) => <Icon name="forward" size={28} color={ink} />,
    preview: 'below',
  },
};

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(84),
    padding: uiSize(12),
    overflow: 'hidden',
  },
  whole: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
  desk: { position: 'absolute', left: 0, bottom: uiSize(77), width: '100%', aspectRatio: 130 / 53 },
  grass: { position: 'absolute', right: 0, bottom: uiSize(56), width: uiSize(159), height: uiSize(150) },
  tile: {
    width: uiSize(52),
    height: uiSize(52),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(10),
  },
  round: { borderRadius: uiSize(26) },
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
    borderWidth: 1,
  },
  outlined: { borderWidth: 2 },
  faded: { opacity: 0.48 },
  name: { flex: 1, minWidth: 0, fontSize: uiSize(18), fontWeight: '700' },
  mark: {
    width: uiSize(26),
    height: uiSize(26),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(6),
  },
  dot: { width: uiSize(12), height: uiSize(12), borderRadius: uiSize(6) },
  end: { flexGrow: 1, justifyContent: 'flex-end', minHeight: uiSize(120) },
});
