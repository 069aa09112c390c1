/*
 * Draws favourites in a grid and the other contacts as list rows below, each under its own
 * heading. `boardSections` splits the contacts; `useBoard` supplies the section being ordered, the
 * revealed card and the actions; `useSteadyRows` supplies the order of the lower rows outside
 * ordering. `faceOf` gathers what is needed to draw a person, both for the card in its place and
 * for the copy that is lifted, so the two agree. The drawing callbacks are memoized, so a value
 * left out of their dependencies would leave old cards on the screen.
 */
import { type ReactElement, type ReactNode, type Ref, useCallback, useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ContactSection } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';
import type { ContactRemovalRequest } from '@/screens/people/removal/contact-removal';
import { FavoriteSwipeHint } from '@/screens/people/rows/favorite-hint';
import { useHub } from '@/screens/shell/messenger-context';
import { useTutorialTarget } from '@/screens/shell/tutorial-targets';
import { Icon } from '@/ui/kit/icons/icon';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { themePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { hasContactPanel } from '@/ui/theme/themes';
import { ContactCard } from './contact-card';
import { ContactFace } from './contact-face';
import { ContactFlatList, type ContactListHandle } from './contact-list';
import { ContactRecorderContext, useBoardRecorder } from './contact-recorder';
import { FavoriteGrid } from './favorite-grid';
import { gridSizes } from './grid-sizes';
import { SocialLauncher } from './letters-launcher';
import { PresenceClock } from './presence';
import { SectionHeading } from './section-heading';
import { boardSections } from './sections';
import { useBoard } from './use-board';
import { useSteadyRows } from './use-steady-rows';

export type CloseContactsProps = {
  /** While searching, those that match. */
  contacts: readonly Contact[];
  /**
   * Besides changing the heading, it hides the launcher and the swipe hint and turns off moving.
   */
  searching: boolean;
  /** Of the list's content; 0 until it is known. */
  availableWidth: number;
  onOpen: (contact: Contact) => void;
  /** Asks before it removes anything. */
  onRemove: (request: ContactRemovalRequest) => void;
  /** Asks before it changes the mark. */
  onFavorite: (contact: Contact) => void;
  /**
   * Gets the public keys of the section in their new order. The board shows a notice when the
   * promise rejects.
   */
  onReorder: (section: ContactSection, keys: readonly string[]) => Promise<void>;
  onSound: (contact: Contact, enabled: boolean) => Promise<void>;
  /** The question about a favourite is open, or its answer is being stored. */
  favoriteBusy: boolean;
  listHeader?: ReactNode;
  /**
   * Gets the same side margin as the header.
   */
  listFooter?: ReactElement;
  listScrollRef?: Ref<ContactListHandle>;
};

/**
 * One set for all renders. A new empty one each time would count as a change of `blocked` and
 * split the sections again at every render.
 */
const NOBODY: ReadonlySet<string> = new Set();

/** The people one is close to: favourites as cards, the others in a list below them. */
export function CloseContacts(props: CloseContactsProps) {
  const theme = themePreference();
  const { contacts, searching, availableWidth, favoriteBusy, listHeader, listFooter, listScrollRef } = props;
  const blocked = useHub(hub => hub?.blocked) ?? NOBODY;
  const sections = useMemo(() => boardSections(contacts, blocked, searching), [contacts, blocked, searching]);
  const { arranged, revealed, isSaving, notice, finish, actions } = useBoard(props, sections);
  const recorder = useBoardRecorder();
  const steady = useSteadyRows(sections.contacts, recorder);
  const { favorites } = sections;
  // While ordering, the rows must be those of `sections.contacts`, because `drawLifted` takes its
  // places from there. Otherwise the steady order is shown, in which somebody just spoken to keeps
  // their place for a while.
  const rows = arranged ? sections.contacts : steady;
  // Depends on the number of favourites and not on who they are, so a mere change of order keeps
  // the same sizes.
  const sizes = useMemo(() => gridSizes(favorites.length, availableWidth), [favorites.length, availableWidth]);

  const isQuiet = !searching && !arranged;
  // The first person without `service`, favourites before rows: if a is a service and b isn't, it
  // is b. While searching or ordering there is none.
  const example = isQuiet ? [...favorites, ...rows].find(({ service }) => !service) : undefined;
  const favoritesTarget = useTutorialTarget('favorites', isQuiet);
  // Place and count are given only in the section being ordered, and places start at 1: the second
  // of three gets 2 and 3. Only favourites get `sizes`.
  const faceOf = useCallback(
    (contact: Contact, section: ContactSection, place: number) => ({
      contact,
      sizes: section === 'favorites' ? sizes : undefined,
      place: arranged === section ? place + 1 : undefined,
      count: arranged === section ? sections[section].length : undefined,
      canMove: !searching,
      isExample: contact === example,
      isSaving,
      actions,
    }),
    [sizes, arranged, sections, searching, example, isSaving, actions],
  );
  // What is revealed or disabled is added here and not in `faceOf`, so the lifted copy does
  // without it. An open question about one favourite disables all cards.
  const draw = useCallback(
    (contact: Contact, section: ContactSection, place: number) => (
      <ContactCard
        key={contact.publicKey}
        {...faceOf(contact, section, place)}
        isRevealed={revealed === contact.publicKey}
        isDisabled={isSaving || favoriteBusy}
      />
    ),
    [faceOf, revealed, isSaving, favoriteBusy],
  );
  const hasPanel = hasContactPanel(theme);
  // In a panel the first row closes the top and the last one the bottom; a single row does both.
  // `rows.length` is a dependency because a row added at the end takes the rounded corners from
  // the one before it.
  const drawRow = useCallback(
    (contact: Contact, place: number) => (
      <View
        style={[
          looks.row,
          styles.listed,
          hasPanel ? looks.panel : styles.apart,
          hasPanel && place === 0 && styles.panelTop,
          hasPanel && place === rows.length - 1 && styles.panelBottom,
        ]}
      >
        {draw(contact, 'contacts', place)}
      </View>
    ),
    [draw, hasPanel, rows.length],
  );
  // Only an id is given, so the person is looked up anew. Whoever isn't a favourite is sought
  // among the contacts. If they are gone from there too, `findIndex` gives -1, the array has
  // nothing at that index, and nothing is drawn.
  const drawLifted = (id: string) => {
    const section = favorites.some(({ publicKey }) => publicKey === id) ? 'favorites' : 'contacts';
    const place = sections[section].findIndex(({ publicKey }) => publicKey === id);
    const contact = sections[section][place];
    if (!contact) return null;
    return (
      <View style={section === 'favorites' ? looks.liftedCard : looks.liftedRow}>
        <ContactFace {...faceOf(contact, section, place)} />
      </View>
    );
  };

  const heading = { isSaving, onFinish: finish };
  // The favourites belong to the header and not to the rows, so the list's own indexes count only
  // the people below them. A section with nobody in it gets no heading either.
  const header = (
    <View style={styles.content}>
      {listHeader}
      {!searching && <SocialLauncher />}
      <FailureNotice notice={notice} />
      {favorites.length > 0 && (
        <View testID="favorite-contacts">
          <View ref={favoritesTarget} collapsable={false}>
            <SectionHeading title={t('Избранное')} isArranged={arranged === 'favorites'} {...heading}>
              <Icon name="star" size={22} color="#e3a008" filled />
            </SectionHeading>
          </View>
          <FavoriteGrid gap={sizes.gap} centerSingle={favorites.length === 1}>
            {favorites.map((contact, place) => draw(contact, 'favorites', place))}
          </FavoriteGrid>
        </View>
      )}
      {rows.length > 0 && (
        <View testID="all-contacts">
          <SectionHeading
            title={t(searching ? 'Результаты поиска' : 'Все контакты')}
            isArranged={arranged === 'contacts'}
            {...heading}
          >
            {!searching && <FavoriteSwipeHint enlarged />}
          </SectionHeading>
        </View>
      )}
    </View>
  );
  // The recorder in the context is the same one that `useSteadyRows` and the list get. A separate
  // one would leave the steady order unaware of what the cards record.
  return (
    <ContactRecorderContext.Provider value={recorder}>
      <PresenceClock>
        <ContactFlatList
          ref={listScrollRef}
          contacts={rows}
          draw={drawRow}
          drawLifted={drawLifted}
          recorder={recorder}
          header={header}
          footer={listFooter && <View style={styles.content}>{listFooter}</View>}
        />
      </PresenceClock>
    </ContactRecorderContext.Provider>
  );
}

/**
 * The lifted copies have a background of their own, since they are drawn without the panel around
 * a row.
 */
const looks = themedStyles(() => ({
  row: { borderBottomWidth: 1, borderColor: colors.line },
  liftedCard: { flexGrow: 1, borderRadius: uiSize(18), backgroundColor: colors.contactCard },
  liftedRow: { flexGrow: 1, borderRadius: uiSize(16), backgroundColor: colors.contactList },
  panel: { borderLeftWidth: 1, borderRightWidth: 1, overflow: 'hidden', backgroundColor: colors.contactList },
}));

/** Between the window's edge and the content. */
const MARGIN = uiSize(18);

/**
 * The header uses the margin as padding and the rows use it as a margin, so their edges line up.
 * With padding, the side borders of the panel would stand at the window's edge.
 */
const styles = StyleSheet.create({
  content: { paddingHorizontal: MARGIN },
  listed: { marginHorizontal: MARGIN },
  apart: { marginBottom: uiSize(3) },
  panelTop: { borderTopWidth: 1, borderTopLeftRadius: uiSize(17), borderTopRightRadius: uiSize(17) },
  panelBottom: { borderBottomLeftRadius: uiSize(17), borderBottomRightRadius: uiSize(17) },
});
