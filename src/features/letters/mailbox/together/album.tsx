/*
 * Lays out opened letters as cards under month headings, with the grouping done by albumMonths.
 * Album works out one card width from the look, the text scale and the room, and passes it to all
 * cards. A card opens its letter when pressed, or toggles its mark while letters are being
 * selected; both go through the shared joint object.
 */
import { Pressable, StyleSheet, useWindowDimensions, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { useContact } from '@/model/contacts/use-account';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeActions } from '../../actions/envelope-actions';
import { useEnvelopeAppearance } from '../../look/appearance';
import { useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { TogetherAlbumThumbnail } from '../../together/album-thumbnail';
import { nameOf } from '../name-of';
import { albumMonths } from './joint-status';
import { JointText } from './joint-text';
import type { JointMailbox } from './use-together-mailbox';

/**
 * Used in the width sum and in the cards style alike. If the two differed, a pair of cards could
 * be wider than the row and wrap.
 */
const GAP = 12;
/** With larger texts or less room two cards don't stand side by side. */
const LARGEST_SCALE = 1.35;
/**
 * At exactly 320 there are still two columns, (320 - 12) / 2 = 154 wide each; at 319 a single card
 * takes the full width.
 */
const LEAST_WIDTH = 320;

/** The letters that two people have opened, month by month. */
export function Album({ joint, letters }: { joint: JointMailbox; letters: readonly SocialLetter[] }) {
  const { film } = useEnvelopeAppearance('together');
  const { contentWidth } = useSupportMailboxMetrics();
  const { fontScale } = useWindowDimensions();
  // Two columns need a look with film as well as enough room and moderate text. Without film a
  // card is a row with its picture at the side, which takes the whole width.
  const hasColumns = film !== undefined && fontScale <= LARGEST_SCALE && contentWidth >= LEAST_WIDTH;
  const width = hasColumns ? (contentWidth - GAP) / 2 : contentWidth;
  // The inner letters are those of one month and hide the prop of the same name.
  return albumMonths(letters).map(({ key, time, letters }) => (
    <View key={key} style={styles.month}>
      <JointText bold accessibilityRole="header" style={styles.heading}>
        {monthName(time)}
      </JointText>
      <View style={styles.cards}>
        {letters.map(letter => (
          <AlbumCard key={socialLetterRef(letter)} joint={joint} letter={letter} width={width} />
        ))}
      </View>
    </View>
  ));
}

/** As “June 2025”, without what some languages put around it. */
function monthName(time: number): string {
  // Taking the parts separately drops the literals between and after them. In Russian the
  // formatter gives “июнь 2025 г.”, and this function returns “Июнь 2025”. No time zone is passed,
  // so the month is the one on the device's clock.
  const parts = new Intl.DateTimeFormat(language(), { month: 'long', year: 'numeric' }).formatToParts(time);
  // A part the formatter doesn't give becomes an empty string, and charAt and slice below work on
  // that without failing.
  const text = (type: string) => parts.find(part => part.type === type)?.value ?? '';
  const month = text('month');
  return `${month.charAt(0).toUpperCase()}${month.slice(1)} ${text('year')}`;
}

type AlbumCardProps = { joint: JointMailbox; letter: SocialLetter; width: number };

/**
 * One letter of the album. The pressable area and the corner are siblings, so a press on the
 * corner's menu does not also open the letter.
 */
function AlbumCard({ joint, letter, width }: AlbumCardProps) {
  const { palette, display, corners, film } = useEnvelopeAppearance('together');
  const { s } = useSupportMailboxMetrics();
  const contact = useContact(letter.peer);
  const name = nameOf(contact);
  const { mailbox, selection } = joint;
  const { title, from, id } = letter;
  // The reference identifies the letter for opening and for the selection; the bare id serves the
  // test ids.
  const ref = socialLetterRef(letter);
  // An empty set still means that selecting is under way. Only undefined ends it and gives presses
  // back to opening.
  const isSelecting = selection.refs !== undefined;
  const isChosen = selection.refs?.has(ref) ?? false;
  // A long press calls this outside selecting too, so a selection can begin from any card that
  // isn't blocked.
  const toggle = () => selection.toggle(letter);
  // In a film look the thumbnail is the card's width less 14, which is the padding of 6 and the
  // border of 1 on both sides: a card of 154 holds a picture of 140. Otherwise it takes 30
  // percent, or 96 on a card of 320. While selecting, the drawn box is hidden from screen readers,
  // since the pressable already has the checkbox role and state. A waiting confirmation blocks
  // presses, so the marked letters can't change under it.
  return (
    <View
      testID={`together-album-card-${id}`}
      style={[
        styles.card,
        {
          width,
          borderRadius: corners.card,
          borderColor: palette.line,
          backgroundColor: palette.surface,
        },
      ]}
    >
      <Pressable
        testID={`social-letter-${id}`}
        {...(isSelecting ? choiceProps('checkbox', isChosen) : { accessibilityRole: 'button' })}
        accessibilityLabel={[t('Открыли вместе'), title, name].join(', ')}
        disabled={selection.busy || selection.confirm}
        onPress={isSelecting ? toggle : () => mailbox.open(ref)}
        onLongPress={toggle}
        style={film ? styles.column : styles.row}
      >
        {film ? (
          <View>
            {film}
            <TogetherAlbumThumbnail letter={letter} size={width - 14} />
            {film}
          </View>
        ) : (
          <TogetherAlbumThumbnail letter={letter} size={width * 0.3} />
        )}
        <View style={[styles.words, !film && styles.besideCorner]}>
          <SectionText
            matchIos
            numberOfLines={3}
            style={[styles.title, { color: palette.ink }, display && { fontFamily: display }]}
          >
            {title}
          </SectionText>
          <View style={styles.person}>
            <AvatarPicture name={name} photo={contact?.photo || contact?.profilePhoto} size={s(28)} />
            <SectionText matchIos numberOfLines={2} style={[styles.name, { color: palette.muted }]}>
              {t(from === 'peer' ? 'Отправитель: {0}' : 'Получатель: {0}', [name])}
            </SectionText>
          </View>
        </View>
      </Pressable>
      <View style={[styles.corner, { backgroundColor: palette.surface }]}>
        {isSelecting ? (
          <SectionText matchIos aria-hidden style={[styles.box, { color: palette.ink }]}>
            {isChosen ? '☑' : '☐'}
          </SectionText>
        ) : (
          <EnvelopeActions
            letter={letter}
            onFavorite={() => mailbox.toggleFavorite(letter, true)}
            onDraftSaved={mailbox.refreshSavedDrafts}
          />
        )}
      </View>
    </View>
  );
}

/**
 * The padding in column is part of the 14 taken off the thumbnail, so change both together. The
 * corner lies over the card and takes no room in the layout; besideCorner therefore narrows the
 * words in the row form, where they would otherwise run beneath it.
 */
const styles = StyleSheet.create({
  month: { gap: 10 },
  heading: { fontSize: 20 },
  cards: { flexDirection: 'row', flexWrap: 'wrap', gap: GAP },
  card: { borderWidth: 1 },
  column: { gap: 8, padding: 6 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, padding: 8 },
  words: { flexShrink: 1, gap: 6 },
  besideCorner: { flex: 1, paddingRight: 36 },
  title: { fontSize: 17, lineHeight: 22, fontWeight: '700' },
  person: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  name: { flexShrink: 1, fontSize: 14, lineHeight: 19 },
  corner: { position: 'absolute', top: 4, right: 4, minWidth: 44, minHeight: 44, borderRadius: 22 },
  box: { fontSize: 23, lineHeight: 44, textAlign: 'center', pointerEvents: 'none' },
});
