/*
 * Lays out the page of a letter for two in its three states: waiting, declined and opened. All
 * state comes from useTogetherLetter and is handed down to the waiting room, the call panel and
 * the contents. While waiting, the room fills the scroll view; afterwards the outcome, the letter
 * if it is readable, and the buttons take its place.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { sharedTime } from '@/basics/shared-time';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeCelebration, justOpened } from '../celebration/envelope-celebration';
import { useEnvelopeAppearance } from '../look/appearance';
import { EnvelopeContentPaper } from '../look/content-paper';
import { SupportMailboxButton } from '../look/mailbox-button';
import { PAGE_MARGIN, PAGE_WIDTH } from '../look/mailbox-sizes';
import { renderEnvelopeContents } from '../together/contents';
import { TogetherLetterMedia } from '../together/letter-medium';
import { PaperNote } from '../together/paper-note';
import { useTogetherLetter } from '../together/use-together-letter';
import { CallPanel } from './call-panel';
import { WaitingRoom } from './waiting-room';

type TogetherMailboxLetterProps = {
  /** Give the view its reference as a key. */
  letter: SocialLetter;
  /** What the other one is called. */
  name: string;
  /** Back to all letters. */
  onBack: () => void;
  /** What else can be done with the letter: drawn below it. A copy of one that was received is there only once it is open. */
  actions?: ReactNode;
};

/** The page of a letter that two people open together, in whatever has room for it: the room where they meet, and then the letter. */
export function TogetherMailboxLetter({ letter, name, onBack, actions }: TogetherMailboxLetterProps) {
  const { id, dark, palette } = useEnvelopeAppearance('together');
  // Called once here and passed on as a whole. A second call further down would keep state of its
  // own, and the room and the letter could then disagree.
  const state = useTogetherLetter(letter);
  const { isOpened, isDeclined, call, isCovered, error, media } = state;
  // Opened and declined both end the waiting. The key of the scroll view follows this value, so
  // React replaces the view at that moment and the new one starts at the top.
  const isWaiting = !isOpened && !isDeclined;
  const button = { palette, lookId: id, treatment: 'read' } as const;
  const small = [styles.small, { color: palette.muted }];
  // The call panel stands outside the scroll view and so stays in place while the letter moves; it
  // is hidden while isCovered is set. The button back is drawn only after the waiting, because the
  // waiting room gets onBack itself. The sender also has a button that switches looking into the
  // letter on and off, even when it was declined.
  return (
    <View testID="together-letter" style={styles.page}>
      {call && !isCovered && <CallPanel call={call} isOpened={isOpened} isBusy={state.isBusy} act={state.act} />}
      {/* On a small phone people scroll to the button of the room: the letter still begins at its beginning. */}
      <ScrollView
        key={isWaiting ? 'room' : 'letter'}
        testID="together-room-scroll"
        contentContainerStyle={styles.content}
      >
        {isWaiting && <WaitingRoom letter={letter} name={name} state={state} onBack={onBack} />}
        {isDeclined && (
          <SectionText matchIos style={small}>
            {t('Подарок не принят')}
          </SectionText>
        )}
        {isOpened && (
          <SectionText matchIos testID="together-opened" style={[styles.opened, { color: palette.accent }]}>
            {`${t('Открыли вместе')} ✓`}
          </SectionText>
        )}
        {!isWaiting && letter.from === 'me' && (
          <SupportMailboxButton
            {...button}
            secondary
            icon="eye"
            label={t('В конверте')}
            onPress={() => state.lookInto(!state.isLookedInto)}
          />
        )}
        {state.isReadable && <Contents letter={letter} state={state} />}
        {isOpened && media.items && (
          <SectionText matchIos testID="together-saved-local" style={small}>
            {`${t('Сохранено на устройстве')} ✓`}
          </SectionText>
        )}
        {actions}
        {error !== '' && (
          <SectionText matchIos role="alert" style={[styles.small, { color: dark ? '#ffc0c8' : '#a03840' }]}>
            {t(error)}
          </SectionText>
        )}
        {media.error !== '' && (
          <SupportMailboxButton {...button} secondary label={t('Попробовать снова')} onPress={media.retry} />
        )}
        {!isWaiting && (
          <SupportMailboxButton
            {...button}
            secondary
            icon="back"
            label={t(isOpened ? 'К альбому' : 'Позже')}
            onPress={onBack}
          />
        )}
      </ScrollView>
      {isOpened && <EnvelopeCelebration surface="letter" event={justOpened([letter], sharedTime())} />}
    </View>
  );
}

function Contents({ letter, state }: { letter: SocialLetter; state: ReturnType<typeof useTogetherLetter> }) {
  const { id, paper, edge, corners, stationery } = useEnvelopeAppearance('together');
  // The media get the peer as caller only while the call is 'active'; in any other phase, or
  // without a call, they get undefined. They are suspended as long as isCovered is set, the same
  // flag that hides the call panel.
  const { media, call, isCovered } = state;
  const { text, peer } = letter;
  // Text and media are drawn independently: while the items are missing the words already stand
  // there, with a note below as long as loading goes on. Errors and the button to try again are
  // left to the page around it.
  return (
    <View
      testID="together-content"
      style={[styles.letter, { backgroundColor: paper, borderColor: edge, borderRadius: corners.letter }]}
    >
      <EnvelopeContentPaper lookId={id} style={styles.paper}>
        {renderEnvelopeContents(
          media.items ?? [],
          text !== '' && (
            <SectionText matchIos selectable style={[styles.words, { color: stationery.ink }]}>
              {text}
            </SectionText>
          ),
          item => (
            <TogetherLetterMedia
              item={item}
              caller={call?.phase === 'active' ? peer : undefined}
              suspended={isCovered}
            />
          ),
        )}
        {media.isLoading && <PaperNote>{t('Получаем вложения…')}</PaperNote>}
      </EnvelopeContentPaper>
    </View>
  );
}

/**
 * The page fills the height it is given, so the scroll view has a bounded space to scroll in. The
 * content stops growing at PAGE_WIDTH and is centred in anything wider.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  content: {
    width: '100%',
    maxWidth: PAGE_WIDTH,
    alignSelf: 'center',
    gap: 12,
    paddingTop: 8,
    paddingHorizontal: PAGE_MARGIN,
    paddingBottom: PAGE_MARGIN,
  },
  small: { fontSize: 13, lineHeight: 19, textAlign: 'center' },
  opened: { fontSize: 16, lineHeight: 23, fontWeight: '600', textAlign: 'center' },
  letter: { overflow: 'hidden', borderWidth: 1 },
  paper: { gap: 14, padding: 16 },
  words: { fontSize: 20, lineHeight: 30 },
});
