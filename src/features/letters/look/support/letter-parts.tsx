import { Image, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeContentPaper } from '../content-paper';
import { useEnvelopeAppearance } from '../envelope-styles';
import { SupportMailboxButton } from '../mailbox-button';
import { PAGE_MARGIN, usePageWidth } from '../mailbox-sizes';
import { Plate } from '../plate';
import { lineSize } from '../title-size';
import { SupportCoverScene } from './cover-scene';
import { bookFace, supportReference, supportStyle } from './pictures';

type SupportLetterCoverProps = {
  title: string;
  /** The other one. */
  name: string;
  online: boolean;
  onOpen: () => void;
  onBack?: (() => void) | undefined;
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
  const { id, dark, palette } = useEnvelopeAppearance('support');
  // This style has light pages and dark covers.
  const isShelf = id === 's2';
  const isDark = dark || isShelf;
  const fontSize = lineSize(title, usePageWidth() - 2 * PAGE_MARGIN, 24);
  const text = { color: isShelf ? '#f4e3bf' : palette.muted };
  const cloud = <Plate source={supportReference(id).offline} />;
  const button = { palette, themeId: id, treatment: 'cover' } as const;
  return (
    <View testID="support-letter-cover" style={[styles.cover, isShelf && styles.shelf]}>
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
          <SectionText matchIos role="alert" style={[styles.note, { color: isDark ? '#ffc0c8' : '#94303e' }]}>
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

function openLabel({ opening, loading, retry }: SupportLetterCoverProps): string {
  if (opening) return 'Открываем…';
  if (loading) return 'Загружаем содержимое…';
  return retry ? 'Попробовать снова' : 'Открыть письмо';
}

/** The paper of a style, behind all that its parent shows. */
export function SupportStock({ id }: { id: string }) {
  return <Plate source={supportReference(id).stock} mode="repeat" />;
}

const EMBLEM_WIDTH = 82;
const HEADING_GAP = 10;
const headHeights = { s1: 92, s2: 67, s3: 50, s4: 25 };
const footHeights = { s1: 72, s2: 26, s3: 50, s4: 120 };

/** The upper edge of an open letter, with its title. */
export function SupportOpenedHeading({ title }: { title: string }) {
  const id = supportStyle(useEnvelopeAppearance('support').id);
  const { head, openRow } = supportReference(id);
  const corner = id === 's4' ? 17 : 4;
  const room = usePageWidth() - 2 * PAGE_MARGIN - EMBLEM_WIDTH - HEADING_GAP;
  const fontSize = lineSize(title, room, id === 's2' ? 30 : 24);
  return (
    <EnvelopeContentPaper
      themeId={id}
      testID="support-opened-heading"
      style={{ marginTop: 8, borderTopLeftRadius: corner, borderTopRightRadius: corner }}
    >
      <Image
        source={head}
        resizeMode={id === 's2' ? 'contain' : 'stretch'}
        fadeDuration={0}
        style={[{ width: '100%', height: headHeights[id] }, id === 's2' && styles.corner]}
      />
      <View style={styles.heading}>
        <Image source={openRow} resizeMode="contain" fadeDuration={0} style={styles.emblem} />
        <SectionText
          matchIos
          accessibilityRole="header"
          style={[styles.title, titles[id], { fontSize, lineHeight: Math.ceil(1.2 * fontSize) }]}
        >
          {title}
        </SectionText>
      </View>
    </EnvelopeContentPaper>
  );
}

/** The lower edge of an open letter. */
export function SupportReadFoot() {
  const id = supportStyle(useEnvelopeAppearance('support').id);
  return (
    <Image
      source={supportReference(id).foot}
      resizeMode="stretch"
      fadeDuration={0}
      style={{ width: '100%', height: footHeights[id] }}
    />
  );
}

type SupportRecipientStatusProps = { opened: boolean; style?: StyleProp<TextStyle> };

/** Tells who wrote a letter whether it was opened. */
export function SupportRecipientStatus({ opened, style }: SupportRecipientStatusProps) {
  const { dark } = useEnvelopeAppearance('support');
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

const styles = StyleSheet.create({
  cover: { flexGrow: 1, marginHorizontal: -PAGE_MARGIN },
  shelf: { backgroundColor: '#1e3220' },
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

const titles = StyleSheet.create({
  s1: { color: '#212a47' },
  s2: { color: '#502c2b' },
  s3: { color: '#502c2b', fontWeight: '700', fontStyle: 'italic' },
  s4: { color: '#3b2425' },
});
