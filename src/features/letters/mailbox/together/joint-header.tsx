/*
 * Draws the top line of the mailbox for two: a back button, a title and one control that depends
 * on the page. The list gets the search toggle, a letter its actions, and the writing pages the
 * details toggle. Title and LetterActions read the page or the letter from the same joint object,
 * so they follow it without state of their own. On the letter page the whole line is laid on the
 * letter's paper.
 */
import { StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { mailboxOpened } from '@/model/letters/social-letter';
import { brandName } from '@/ui/kit/brand/brand-name';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeActions } from '../../actions/envelope-actions';
import { useEnvelopeAppearance } from '../../look/appearance';
import { EnvelopeContentPaper } from '../../look/content-paper';
import { usePageWidth } from '../../look/mailbox-sizes';
import { lineSize } from '../../look/title-size';
import type { JointMailbox } from './use-together-mailbox';

type JointHeaderProps = {
  joint: JointMailbox;
  /** The list is headed by a picture. */
  hasMasthead: boolean;
  /** Its ground is dark. */
  dark: boolean;
};

/** The line above all pages of the mailbox. */
export function JointHeader({ joint, hasMasthead, dark }: JointHeaderProps) {
  const { id, chrome, light, ink, brand } = useEnvelopeAppearance('together');
  const { mailbox, letter, back } = joint;
  const { page, busy } = mailbox;
  // One colour for the icons and the title, chosen by the ground the parent reports.
  const color = dark ? light : ink;
  // The chrome ground is left out on the letter page, where it would cover the paper wrapped
  // around the line. The wordmark replaces the title under three conditions: the look has a brand,
  // the list has its masthead, and the name in the current language is the one the drawing spells.
  // In other languages the name is set as text.
  const line = (
    <View style={[styles.line, dark && page !== 'letter' && { backgroundColor: chrome }]}>
      <IconButton
        testID="together-back"
        icon="back"
        size={23}
        color={color}
        label={t('Назад')}
        disabled={busy}
        onPress={back}
      />
      <View style={styles.title}>
        {brand && hasMasthead && brandName(language()) === 'Rivu' ? (
          brand.wordmark
        ) : (
          <Title joint={joint} color={color} />
        )}
      </View>
      {page === 'list' ? (
        <SearchToggle joint={joint} color={color} />
      ) : page === 'letter' ? (
        letter ? (
          <LetterActions joint={joint} />
        ) : (
          <View style={styles.corner} />
        )
      ) : (
        <IconButton
          testID="together-draft-details-toggle"
          icon="more"
          size={23}
          color={color}
          label={t('О конверте')}
          disabled={busy}
          aria-expanded={joint.isInformed}
          onPress={joint.toggleInformation}
        />
      )}
    </View>
  );
  if (page !== 'letter') return line;
  return (
    <EnvelopeContentPaper lookId={id} testID="together-letter-heading">
      {line}
    </EnvelopeContentPaper>
  );
}

/**
 * The list is missing on purpose of type: its title is the brand name, and the isList check in
 * Title rules it out before this table is indexed.
 */
const titles = { compose: 'Новый конверт', preview: 'Предпросмотр', letter: 'Откроем вместе' } as const;

function Title({ joint, color }: { joint: JointMailbox; color: string }) {
  const { display, brand } = useEnvelopeAppearance('together');
  const { letter, mailbox } = joint;
  const { page } = mailbox;
  const isList = page === 'list';
  // The room where two people wait has the title of their letter.
  const isRead = letter && (mailboxOpened(letter) || letter.declinedAt !== undefined);
  // A letter shows its own title once mailboxOpened holds for it or it has been declined. Until
  // then, or when it can't be found, the fixed title for the page stands there.
  const text = isList ? brandName(language()) : page === 'letter' && isRead ? letter.title : t(titles[page]);
  // Takes off the margin, a corner and a gap on both sides: 2 * (8 + 44 + 6) = 116, so a page 360
  // wide leaves 244 for the title. The result is used on pages other than the list, whose name has
  // a fixed size.
  const fontSize = lineSize(text, usePageWidth() - 2 * (MARGIN + CORNER + GAP), 20);
  // The title of an opened or declined letter may take as many lines as it needs; other titles
  // stop at two. The line height is rounded up, so a size of 17 gives 22 and not 21.25.
  return (
    <SectionText
      matchIos
      accessibilityRole="header"
      numberOfLines={isRead ? undefined : 2}
      style={[
        isList ? styles.name : [styles.page, { fontSize, lineHeight: Math.ceil(1.25 * fontSize) }],
        { color },
        isList && display && { fontFamily: display },
        isList && brand?.style,
      ]}
    >
      {text}
    </SectionText>
  );
}

function SearchToggle({ joint, color }: { joint: JointMailbox; color: string }) {
  const { selection, list } = joint;
  const { isSearchable, query, setQuery } = list;
  // Holds the place of the button, so the title stays centred between two sides of about the same
  // width.
  if (!isSearchable) return <View style={styles.corner} />;
  return (
    <IconButton
      testID="together-search-toggle"
      icon="search"
      size={23}
      color={color}
      label={t('Поиск')}
      disabled={selection.busy}
      aria-expanded={query !== undefined}
      onPress={() => {
        // Marks are cleared both when the search opens and when it closes, so no letter stays
        // selected that the changed list may no longer show.
        selection.reset();
        // Undefined means the search is closed, while an empty string means it is open with
        // nothing typed. Testing for truth would mix up the two.
        setQuery(query === undefined ? '' : undefined);
      }}
    />
  );
}

function LetterActions({ joint }: { joint: JointMailbox }) {
  const { palette } = useEnvelopeAppearance('together');
  const { mailbox, leaveLetter } = joint;
  // JointHeader draws this component only in the branch where the letter exists, which is what
  // makes the assertion hold. Another caller would have to check first.
  const letter = joint.letter!;
  return (
    <View style={[styles.corner, { backgroundColor: palette.surface }]}>
      <EnvelopeActions
        letter={letter}
        onFavorite={() => mailbox.toggleFavorite(letter, true)}
        onDraftSaved={mailbox.refreshSavedDrafts}
        onRemoved={leaveLetter}
      />
    </View>
  );
}

/**
 * The three sizes below serve both the styles and the sum for the title's room, so changing one
 * here keeps the two in agreement.
 */
const MARGIN = 8;
const GAP = 6;
/**
 * The sum counts this for the icon buttons too, though it sets the size of just the corner blocks.
 */
const CORNER = 44;

const styles = StyleSheet.create({
  line: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: GAP,
    minHeight: 54,
    paddingHorizontal: MARGIN,
    paddingVertical: 5,
  },
  title: { flex: 1 },
  name: { fontSize: 28, lineHeight: 32, fontWeight: '700' },
  page: { fontWeight: '700', textAlign: 'center' },
  corner: { width: CORNER, height: CORNER, borderRadius: 22 },
});
