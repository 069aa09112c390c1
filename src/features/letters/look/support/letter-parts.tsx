/*
 * Shows a received letter before and after it is opened, and tells its writer whether that has
 * happened. The cover page takes all its state from props and calls back to open, retry or leave;
 * nothing is stored here. Once the letter is open, the heading and the foot draw the paper's upper
 * and lower edges, for the caller to put around the content. All parts take their look from
 * `useEnvelopeAppearance('support')`, so they change together when that look does.
 */
import { Image, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { bookFace } from '../../looks/support-look';
import { useEnvelopeAppearance } from '../appearance';
import { EnvelopeContentPaper } from '../content-paper';
import { SupportMailboxButton } from '../mailbox-button';
import { PAGE_MARGIN, usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';
import { lineSize } from '../title-size';
import { SupportCoverScene } from './cover-scene';

type SupportLetterCoverProps = {
  title: string;
  /** The other one. */
  name: string;
  /**
   * Chooses the page: the envelope scene when true, otherwise the offline picture with the title
   * and a note asking to connect. The open button is drawn in both cases.
   */
  online: boolean;
  onOpen: () => void;
  /**
   * Without it the page has no second button.
   */
  onBack?: (() => void) | undefined;
  /**
   * The only one of these flags that is handed to the button. `opening` and `loading` merely
   * change its label, so a caller that wants presses held back meanwhile has to set this too.
   */
  disabled: boolean;
  opening: boolean;
  loading: boolean;
  /** In Russian. */
  error: string;
  /** Loads again what the letter holds, after that has failed. */
  retry?: (() => void) | undefined;
};

/** The page of a received letter before it is opened. */
export function SupportLetterCover(props: SupportLetterCoverProps) {
  const { title, name, online, onBack, error, retry } = props;
  const { id, dark, palette, darkPage, offline } = useEnvelopeAppearance('support');
  // Only the offline page uses this size; the scene works out its own. With 350 for the line,
  // `lineSize` counts 350 / 0.68 = 514, so a word of up to 21 letters keeps 24 and one of 25
  // letters gets 20.
  const fontSize = lineSize(title, usePageWidth() - 2 * PAGE_MARGIN, 24);
  // A look can be light and still have a dark cover page, so `darkPage` goes before the palette.
  // For the same reason the colour of the error asks for `dark` or `darkPage`.
  const text = { color: darkPage?.ink ?? palette.muted };
  // Used by both branches: in sight when offline, mounted but hidden when online.
  const cloud = <Plate source={offline} />;
  // `as const` keeps `treatment` the literal 'cover' instead of widening it to string.
  const button = { palette, lookId: id, treatment: 'cover' } as const;
  return (
    <View testID="support-letter-cover" style={[styles.cover, { backgroundColor: darkPage?.ground }]}>
      {!online ? (
        <>
          <View style={styles.offline}>{cloud}</View>
          <SectionText
            matchIos
            accessibilityRole="header"
            style={[styles.offlineTitle, text, { fontSize, lineHeight: Math.ceil(1.2 * fontSize) }]}
          >
            {title}
          </SectionText>
        </>
      ) : (
        <>
          <SupportCoverScene id={id} title={title} />
          {/* Once the server is gone a browser couldn't fetch it. */}
          <View style={styles.ahead}>{cloud}</View>
        </>
      )}
      <View style={styles.below}>
        {!online && (
          <SectionText matchIos accessibilityLiveRegion="polite" style={[styles.note, text]}>
            {t('Для первого открытия подключитесь к серверу.')}
          </SectionText>
        )}
        {error !== '' && (
          <SectionText matchIos role="alert" style={[styles.note, { color: dark || darkPage ? '#ffc0c8' : '#94303e' }]}>
            {t(error)}
          </SectionText>
        )}
        <SupportMailboxButton
          {...button}
          label={t(openLabel(props))}
          disabled={props.disabled}
          onPress={retry ?? props.onOpen}
        />
        {onBack && <SupportMailboxButton {...button} secondary label={t('Оставить на потом')} onPress={onBack} />}
        <SectionText matchIos style={[styles.note, text]}>
          {t('{0} увидит, что вы открыли письмо.', [name])}
        </SectionText>
      </View>
    </View>
  );
}

/**
 * The order matters: opening hides loading, and loading hides a retry that is still on offer. The
 * press follows `retry` alone, which replaces `onOpen` whenever it is given. The results are
 * Russian texts, which the caller passes through `t`.
 */
function openLabel({ opening, loading, retry }: SupportLetterCoverProps): string {
  if (opening) return 'Открываем…';
  if (loading) return 'Загружаем содержимое…';
  return retry ? 'Попробовать снова' : 'Открыть письмо';
}

/**
 * Used both for the picture and for the room left to the title, so the two can't drift apart. The
 * same holds for the gap below.
 */
const EMBLEM_WIDTH = 82;
const HEADING_GAP = 10;

/** The upper edge of an open letter, with its title. */
export function SupportOpenedHeading({ title }: { title: string }) {
  const { id, opened, row } = useEnvelopeAppearance('support');
  const { corner, head } = opened;
  const room = usePageWidth() - 2 * PAGE_MARGIN - EMBLEM_WIDTH - HEADING_GAP;
  // The look sets the largest size. With a room of 270 a word of 14 letters allows 28, so a look
  // with 30 goes down to 28 and one with 24 keeps its 24.
  const fontSize = lineSize(title, room, opened.size);
  // The upper picture either stretches over the whole width or, with `isInCorner`, stays
  // undistorted at the right end. `styles.corner` must come last in that list, as its width
  // replaces the '100%'.
  return (
    <EnvelopeContentPaper
      lookId={id}
      testID="support-opened-heading"
      style={{ marginTop: 8, borderTopLeftRadius: corner, borderTopRightRadius: corner }}
    >
      <Image
        source={head.art}
        resizeMode={head.isInCorner ? 'contain' : 'stretch'}
        fadeDuration={0}
        style={[{ width: '100%', height: head.height }, head.isInCorner && styles.corner]}
      />
      <View style={styles.heading}>
        <Image source={row.opened} resizeMode="contain" fadeDuration={0} style={styles.emblem} />
        <SectionText
          matchIos
          accessibilityRole="header"
          style={[styles.title, opened.title, { fontSize, lineHeight: Math.ceil(1.2 * fontSize) }]}
        >
          {title}
        </SectionText>
      </View>
    </EnvelopeContentPaper>
  );
}

/** The lower edge of an open letter. */
export function SupportReadFoot() {
  // The height is fixed by the look while the width follows the page, so the picture is stretched
  // sideways.
  const { art, height } = useEnvelopeAppearance('support').opened.foot;
  return <Image source={art} resizeMode="stretch" fadeDuration={0} style={{ width: '100%', height }} />;
}

type SupportRecipientStatusProps = { opened: boolean; style?: StyleProp<TextStyle> };

/** Tells who wrote a letter whether it was opened. */
export function SupportRecipientStatus({ opened, style }: SupportRecipientStatusProps) {
  const { dark } = useEnvelopeAppearance('support');
  // The check marks are nested in the sentence so that they run on in its line while having a
  // green of their own. `style` goes to the outer text only.
  return (
    <SectionText matchIos style={style}>
      {t(opened ? 'Получатель просмотрел конверт' : 'Получатель ещё не открыл конверт')}
      {opened && (
        <SectionText matchIos testID="support-recipient-viewed-checks" style={{ color: dark ? '#82d69d' : '#2d7f43' }}>
          {' ✓✓'}
        </SectionText>
      )}
    </SectionText>
  );
}

/**
 * The negative margin of `cover` takes it beyond its parent by PAGE_MARGIN on both sides, and its
 * texts get that margin back as padding. `minWidth: 0` lets the title shrink beside the emblem
 * instead of widening the row.
 */
const styles = StyleSheet.create({
  cover: { flexGrow: 1, marginHorizontal: -PAGE_MARGIN },
  offline: { aspectRatio: 1.04 },
  ahead: { display: 'none' },
  offlineTitle: {
    marginTop: 29,
    paddingHorizontal: PAGE_MARGIN,
    fontWeight: '700',
    textAlign: 'center',
  },
  below: { alignItems: 'center', gap: 10, padding: PAGE_MARGIN },
  note: { fontSize: 15, lineHeight: 21, textAlign: 'center' },
  corner: { width: 86, alignSelf: 'flex-end' },
  heading: { flexDirection: 'row', alignItems: 'center', gap: HEADING_GAP, paddingHorizontal: PAGE_MARGIN },
  emblem: { width: EMBLEM_WIDTH, height: 90 },
  title: { flex: 1, minWidth: 0, fontFamily: bookFace, fontWeight: '500' },
});
