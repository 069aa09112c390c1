/*
 * Puts a whole message together: what the tool context says about it is merged in first,
 * `bubbleKind` then sorts the result, and corners, width, colours and paddings follow from that
 * kind. The author, the forwarded mark and the quote come on top, then either the attachment frame
 * or `Body`, then a button to the tool and the reactions. The line with the time is built once
 * here as a function, and whichever part shows the content decides where it goes.
 */
import { Fragment, type ReactNode, useContext, useMemo } from 'react';
import { StyleSheet, View, type ViewProps, type ViewStyle } from 'react-native';
import { usePart } from '@/basics/use-part';
import { language, t } from '@/core/i18n/language';
import { readableText } from '@/model/activities/packet-text';
import { isPhotoQuestion, textForReader } from '@/model/activities/quotes';
import type { AnyMessage, ReplyReference } from '@/model/messages/message-records';
import { VoiceMessagePlayer } from '@/screens/media/playback/voice-message';
import { Icon } from '@/ui/kit/icons/icon';
import { PlainView } from '@/ui/kit/light/plain-view';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import type { ChatAuraStyle } from '@/ui/theme/chat-auras';
import { memo } from '@/ui/theme/look';
import { sharedStyle } from '@/ui/theme/shared-style';
import { SurfaceGradient } from '@/ui/theme/surface-gradient';
import { colors } from '@/ui/theme/themed-styles';
import { SharedContactMessage } from '../cards/shared-contact';
import { ALBUM_WIDTH, mediaFrame, useMediaRatio } from '../media/media-shape';
import { TextMessageContent } from '../text/text-content';
import { AttachmentFrame } from './attachment-frame';
import { ChatAuraSurface, type Corners, useChatAuraStyle } from './aura-surface';
import { AuthorLine } from './author-line';
import { type BubbleKind, bubbleKind } from './bubble-kind';
import type { MessageBubbleProps } from './bubble-props';
import { clockTime, MessageState, MetaLine } from './meta-line';
import { OpenTool } from './open-tool';
import { QuotedChatContext, useTrueQuote } from './quoted-message';
import { GroupReactions, PersonalReactions } from './reactions';
import { ReplyQuote, StoryReplyQuote } from './reply-quote';
import { type ToolMessage, useToolMessage } from './tool-message';

/** One message, whatever it holds. */
export const MessageBubble = memo(function MessageBubble(given: MessageBubbleProps) {
  const { card, filling, below, open, namesQuoted = false } = useToolMessage(given.message);
  // A boolean, so that a card element made anew on each render doesn't rebuild the message below.
  const hasCard = card !== undefined;
  // A card takes the place of a photo or video as well.
  const message = useMemo(() => {
    const { attachment, replyTo } = given.message;
    // With nothing to take away the very same object goes on, so whatever compares by identity
    // sees no change.
    if (!(hasCard && attachment) && !(namesQuoted && replyTo)) return given.message;
    // Dropping the attachment makes `bubbleKind` treat the message as one without media, so the
    // card gets ordinary bubble paddings instead of a picture's frame. A false condition spreads
    // to nothing and leaves its field alone.
    return { ...given.message, ...(hasCard && { attachment: undefined }), ...(namesQuoted && { replyTo: undefined }) };
  }, [hasCard, namesQuoted, given.message]);
  // The changed message comes after the spread and so replaces the given one. A preview handed in
  // by the caller wins over the card of the tool.
  const props = {
    ...given,
    message,
    previewContent: given.previewContent ?? card,
    onTogetherTool: open,
    filling,
    below,
  };
  const { selected = false, showDeliveryStatus = true, groupReactions } = props;
  // Must be worked out from the merged props: the given message may still have the attachment or
  // quote that was taken away above.
  const kind = bubbleKind(props);
  const aura = useChatAuraStyle(kind.own);
  // A single emoji, a round video and a shared contact keep the plain look whatever aura is
  // chosen, and the classic aura counts as none.
  const hasAura = !kind.singleEmoji && !kind.roundVideo && !message.sharedContact && aura.id !== 'classic';
  const isFramed = message.attachment && !kind.album;
  // The head of an album has an attachment too, but the album as a whole gets the corners of a
  // bubble.
  const corners = isFramed ? frameCorners(kind, aura) : bubbleCorners(kind, hasAura ? aura : undefined, props.compact);
  const [ratio, onRatio] = useMediaRatio(message);
  // Stays undefined for files and text; the attachment frame is then given a ratio of 1.
  const frame = kind.visualMedia ? mediaFrame(message.attachment!, ratio) : undefined;
  // A width fixed by the kind wins over that of the picture's own frame. The corners come last,
  // over the container's style.
  const look = {
    ...containerStyle(kind, aura, hasAura, props, widthOf(kind, below) ?? frame?.width),
    ...corners,
  };
  const hasStatus = kind.own && showDeliveryStatus;
  // Without an author, forwarded mark or quote a plain fragment is used, so no empty padding
  // appears above the filling.
  const Head = kind.filled && (kind.authorShown || message.forwarded || message.replyTo) ? HeadOfFilled : Fragment;
  // A function, because the text content passes its own `box` to place the line, while the others
  // call it with nothing. For an image with words the state is left out here; the attachment frame
  // gets it separately as `status`.
  const metaLine = (box?: ViewProps) => (
    <MetaLine
      message={message}
      album={kind.album ? props.imageAlbum : undefined}
      hasStatus={hasStatus && !(kind.hasWords && message.attachment?.kind === 'image')}
      isOnPicture={kind.mediaOverlay || kind.singleEmoji}
      isLarge={kind.filled}
      size={chatUiSize}
      box={box}
    />
  );
  // An empty `groupReactions` still means a group: no chips are drawn, and personal reactions are
  // held back as well. Only when the prop is absent can the message's own reactions appear, and
  // not for an album.
  return (
    <PlainView style={[kind.visualMedia ? look : sharedStyle(look), selected && styles.selected]}>
      {hasAura && !message.attachment && <ChatAuraSurface aura={aura} corners={corners} />}
      {selected && (
        <View role="img" aria-label={t('Выбрано')} style={[styles.badge, { backgroundColor: colors.blue }]}>
          <Icon name="check" size={14} color="#ffffff" />
        </View>
      )}
      <Head>
        {kind.authorShown && (
          <AuthorLine
            name={props.authorName!}
            color={props.authorColor}
            message={message}
            kind={kind}
            onPress={props.onAuthorPress}
          />
        )}
        {message.forwarded && <ForwardedMark isOnPicture={kind.singleVisualMedia} />}
        {message.replyTo && <Quote {...props} reply={message.replyTo} isOnPicture={kind.singleVisualMedia} />}
      </Head>
      {message.attachment ? (
        <AttachmentFrame
          {...props}
          kind={kind}
          aura={aura}
          corners={corners}
          ratio={frame ? frame.width / frame.height : 1}
          onRatio={onRatio}
          meta={metaLine()}
          status={hasStatus && <MessageState message={message} album={undefined} size={chatUiSize} />}
        />
      ) : (
        <Body
          {...props}
          kind={kind}
          metaLine={metaLine}
          hasStatus={hasStatus}
          outset={Math.max(0, kind.sideInset - 4)}
        />
      )}
      {/* A photo has its own menu for that. */}
      {open && message.attachment?.kind !== 'image' && !props.previewContent && !filling && <OpenTool onPress={open} />}
      {groupReactions?.length ? (
        <GroupReactions reactions={groupReactions} onPress={props.onReactionPress} isInset={kind.filled} />
      ) : (
        !groupReactions &&
        !kind.album &&
        'reactions' in message &&
        message.reactions && <PersonalReactions reactions={message.reactions} isInset={kind.filled} />
      )}
    </PlainView>
  );
});

/** What stands above a map keeps off the edges, which the map itself reaches. */
function HeadOfFilled({ children }: { children: ReactNode }) {
  return <PlainView style={styles.headOfFilled}>{children}</PlainView>;
}

function ForwardedMark({ isOnPicture }: { isOnPicture: boolean }) {
  const color = isOnPicture ? '#ffffff' : colors.text;
  return (
    <View style={styles.forwarded}>
      <Icon name="forward" size={14} color={color} />
      <SectionText style={{ fontSize: chatUiSize(12), color }}>{t('Переслано')}</SectionText>
    </View>
  );
}

function Quote({
  reply,
  peerKey,
  peerName,
  resolveAuthorName,
  authorColor,
  onQuotePress,
  isOnPicture,
}: MessageBubbleProps & { reply: ReplyReference; isOnPicture: boolean }) {
  // Called before the return for a story, since hooks must run in the same order on each render. A
  // story reply is shown from `reply` itself, not from this result.
  const quote = useTrueQuote(reply);
  const { author, story } = reply;
  const nameOf = usePart(useContext(QuotedChatContext), chat => chat.nameOf);
  // The caller's resolver comes first, then the contact of a personal chat, then the names known
  // to the quoted chat. An empty `peerName` also falls back to the general word for a contact.
  const name = resolveAuthorName?.(author) ?? (author === peerKey ? peerName || t('Контакт') : nameOf(author));
  if (story) return <StoryReplyQuote reply={reply} name={name} />;
  return <ReplyQuote reply={quote} name={name} color={authorColor} isOnPicture={isOnPicture} onPress={onQuotePress} />;
}

type BodyProps = MessageBubbleProps & {
  filling: ToolMessage['filling'];
  kind: BubbleKind;
  metaLine: (box?: ViewProps) => ReactNode;
  hasStatus: boolean;
  /**
   * In design units, not yet scaled: the side inset less 4 and never below 0, so 12 for an inset
   * of 16 and 7 for one of 11.
   */
  outset: number;
};

/**
 * The order of the checks decides what is shown when a message holds several things: a preview or
 * card beats the filling, the filling beats a shared contact, and plain text is what remains.
 */
function Body(props: BodyProps): ReactNode {
  const { message, previewContent, kind, compact, metaLine, hasStatus, outset, peerKey, mediaSource } = props;
  const { sharedContact } = message;
  // The filling gets the finished time line and places it itself.
  if (props.filling && !previewContent) return props.filling(metaLine());
  const card = previewContent ?? (sharedContact && <SharedContactMessage card={sharedContact} />);
  if (card) {
    return (
      <>
        {card}
        <View style={styles.untouchable}>{metaLine()}</View>
      </>
    );
  }
  // A deleted voice message falls through to the text below, so its player is gone.
  if (message.voice && !message.deleted) {
    return <VoiceMessagePlayer message={message} peerKey={peerKey} mediaSource={mediaSource} footer={metaLine()} />;
  }
  if (kind.singleEmoji) return <SingleEmoji emoji={message.text.trim()} meta={metaLine()} />;
  // Font size and line height in design units. With an `emojiScale` of 2 in a compact chat, 20 and
  // 26 become 40 and 52.
  const [fontSize, lineHeight] = isPhotoQuestion(message) ? [15, 21] : compact ? [20, 26] : [22, 30];
  return (
    <TextMessageContent
      text={readableText(textForReader(message))}
      meta={metaLine}
      metaKey={metaKey(message, hasStatus)}
      outset={chatUiSize(outset)}
      style={sharedStyle({
        color: colors.ink,
        fontSize: chatUiSize(fontSize * kind.emojiScale),
        lineHeight: chatUiSize(lineHeight * kind.emojiScale),
      })}
    />
  );
}

/** All that changes how large the time is, and what stands beside it. */
function metaKey({ time, status, readAt, secureFailure }: AnyMessage, hasStatus: boolean): string {
  // In many fonts a 1 is narrower than the other digits.
  const narrow = clockTime(time).replace(/[^1]/g, '');
  // For 11:41 the first part is "111", for 23:45 it is empty. The state adds to the key only when
  // it is shown, and the language only with a failure, which is written out in words rather than
  // drawn as ticks.
  return hasStatus ? [narrow, status, readAt !== undefined, secureFailure && language()].join() : narrow;
}

/**
 * The time lies in the lower right corner over its own gradient, which the rounded box clips. Its
 * text is white, because the line is built as lying on a picture.
 */
function SingleEmoji({ emoji, meta }: { emoji: string; meta: ReactNode }) {
  return (
    <View style={styles.emojiBox}>
      <SectionText matchIos style={styles.emoji}>
        {emoji}
      </SectionText>
      <View style={styles.emojiTime}>
        <SurfaceGradient from="#29435a" to="#1b2c3c" />
        {meta}
      </View>
    </View>
  );
}

/** Media have no tail. */
function frameCorners({ roundVideo }: BubbleKind, aura: ChatAuraStyle): Corners {
  return { borderRadius: roundVideo ? 0 : aura.id === 'classic' ? 12 : aura.radius };
}

function bubbleCorners({ own }: BubbleKind, aura: ChatAuraStyle | undefined, compact = false): Corners {
  // The general radius is left for the two upper corners, as both lower ones are set apart. A
  // compact own bubble without an aura gets 17 above, 6 at the lower right and 21 at the lower
  // left; another's bubble has the lower two swapped.
  const [round, tail] = aura ? [aura.radius, aura.tail] : [compact ? 17 : 21, 6];
  const outer = aura ? aura.radius : 21;
  return {
    borderRadius: chatUiSize(round),
    borderBottomRightRadius: chatUiSize(own ? tail : outer),
    borderBottomLeftRadius: chatUiSize(own ? outer : tail),
  };
}

function containerStyle(
  kind: BubbleKind,
  aura: ChatAuraStyle,
  hasAura: boolean,
  { message, compact }: MessageBubbleProps,
  mediaWidth: number | undefined,
): ViewStyle {
  // Returns early, so a single emoji has no background, padding or shadow.
  if (kind.singleEmoji) return { maxWidth: '100%' };
  const plain = kind.own ? colors.outgoing : colors.incoming;
  const isBare = kind.filled || !!message.attachment;
  // Only content with paddings of its own takes the aura's inset. An incoming text gets 4 more on
  // the right: with an inset of 16 and no aura that makes 16 on the left and 20 on the right.
  const side = kind.sideInset + (hasAura && !isBare ? aura.insetHorizontal : 0);
  const vertical = (compact ? 6 : 8) + (hasAura ? aura.insetVertical : 0);
  // Later entries win: the width of a story reply is set after the media width, and the right
  // padding narrows down the horizontal one.
  return {
    maxWidth: '100%',
    ...(kind.album && { overflow: 'hidden' }),
    ...(mediaWidth && { width: chatUiSize(mediaWidth) }),
    backgroundColor: message.attachment && !kind.album ? 'transparent' : hasAura ? aura.fill : plain,
    ...(kind.storyReply && { width: chatUiSize(260) }),
    ...(kind.shortCompactText && { minWidth: chatUiSize(164) }),
    ...(!isBare && {
      paddingHorizontal: chatUiSize(side),
      paddingVertical: chatUiSize(vertical),
      ...(kind.textual && !kind.own && { paddingRight: chatUiSize(side + 4) }),
    }),
    ...(hasAura ? { boxShadow: aura.shadow } : !kind.own && !kind.singleVisualMedia && { boxShadow: FAINT_SHADOW }),
  };
}

/** In design units, where there is so much room; nothing for what is as wide as its content. */
function widthOf({ album, filled }: BubbleKind, below: ToolMessage['below']): number | undefined {
  // Asked first, so an album keeps its width even with something below it.
  if (album) return ALBUM_WIDTH;
  // A photo with a card below it, or a map.
  return below ? 380 : filled ? 260 : undefined;
}

const FAINT_SHADOW = '0 1px 3px rgba(20,45,66,0.09)';

/**
 * `selected` follows the look in the style list, so its two rings replace the bubble's shadow. The
 * badge hangs over the upper left corner by its negative offsets. `untouchable` lets presses on
 * the time pass to what lies behind it.
 */
const styles = StyleSheet.create({
  selected: { boxShadow: '0 0 0 2px #ffffff, 0 0 0 4px #3b82c4' },
  badge: {
    position: 'absolute',
    top: -chatUiSize(7),
    left: -chatUiSize(7),
    zIndex: 2,
    width: chatUiSize(22),
    height: chatUiSize(22),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderColor: '#ffffff',
    borderRadius: chatUiSize(11),
  },
  headOfFilled: { paddingTop: chatUiSize(5), paddingHorizontal: chatUiSize(11) },
  forwarded: { flexDirection: 'row', alignItems: 'center', gap: chatUiSize(4), marginBottom: chatUiSize(2) },
  untouchable: { pointerEvents: 'none' },
  emojiBox: { width: chatUiSize(94), height: chatUiSize(76), alignItems: 'center', justifyContent: 'center' },
  emoji: { fontSize: chatUiSize(56), lineHeight: chatUiSize(70) },
  emojiTime: {
    position: 'absolute',
    right: 0,
    bottom: 0,
    borderRadius: chatUiSize(9),
    overflow: 'hidden',
  },
});
