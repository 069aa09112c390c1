/*
 * Draws the support mailbox as one scrolling list: masthead, filters, search field and drafts in
 * its header, then the letters, then the messages. The screen supplies the letters found, and the
 * search text narrows them here by title or name. Each row gets its state from the selection,
 * while presses go back through one shared set of handlers that either opens a letter or changes
 * the choice. Where neither letters nor drafts are left, the header explains why and may offer a
 * wider view.
 */
import { type ComponentProps, type ReactElement, useMemo } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { RowList } from '@/ui/kit/pages/row-list';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../../look/appearance';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { PAGE_MARGIN, useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { SupportMast } from '../../look/support/masthead';
import { bookFace } from '../../looks/support-look';
import { LetterField } from '../letter-field';
import { MailboxListControls } from '../list-controls';
import { DraftRow } from './draft-row';
import { EnvelopeRow, type RowActions } from './envelope-row';
import { type RowLook, useRowLook } from './row-look';
import type { SupportScreen } from './use-support-screen';

/**
 * Also taken back by `joined` below: the header's gap of 12 and a margin of -12 leave nothing
 * between the masthead and the filters.
 */
const GAP = 12;
// As far as a hard fling goes before more is drawn.
const DRAWN_AHEAD = 600;

type SupportListPageProps = {
  screen: SupportScreen;
  /** At the end of the list. */
  messages: ReactElement;
};

/** The letters of one side, the saved drafts above them. */
export function SupportListPage({ screen, messages }: SupportListPageProps) {
  const { selection, list, nameOf } = screen;
  const { palette, mast, shelf } = useEnvelopeAppearance('support');
  const look = useRowLook();
  const { side, filter, query, drafts } = list;
  // Empty both when the search is closed and when only spaces were typed, and then the list stays
  // whole. ' Anna ' becomes 'anna', compared with titles and names in lower case.
  const wanted = query?.trim().toLowerCase() ?? '';
  const letters = wanted
    ? list.found.filter(({ title, peer }) => [title, nameOf(peer)].some(text => text.toLowerCase().includes(wanted)))
    : list.found;
  const actions = useRowActions(screen);
  // Goes to the draft rows as it is, so they aren't given a new handler each time the list is
  // drawn.
  const reopen = useSteadyHandler(screen.reopen);
  const { refs, busy, confirm } = selection;
  const toggleSearch = () => {
    if (busy) return;
    // The choice is dropped before the rows change, so opening or closing the search starts with
    // nothing chosen.
    selection.reset();
    // An empty string opens the field and undefined removes it, so the two can't be swapped.
    list.setQuery(query === undefined ? '' : undefined);
  };
  // An element, not a component defined in here: such a component would be a new type on each
  // render, React would mount it afresh, and the search field would lose its focus while typing.
  const head = (
    <View testID="support-list" style={styles.head}>
      <View style={mast.bar !== undefined && styles.joined}>
        <SupportMast back={screen.back} search={list.isSearchable ? toggleSearch : undefined} />
      </View>
      <MailboxListControls
        mode="support"
        side={side}
        filter={filter}
        open={list.isMenuOpen}
        setOpen={list.setMenuOpen}
        busy={busy}
        onSide={each => list.choose(each)}
        onFilter={each => list.choose(side, each)}
        count={list.count}
      />
      {query !== undefined && (
        <LetterField
          palette={palette}
          value={query}
          onChangeText={list.setQuery}
          label={t('Поиск конвертов')}
          placeholder={t('Название или имя')}
          autoCorrect={false}
        />
      )}
      <View>
        {drafts.map((saved, place) => (
          <DraftRow
            key={saved.id}
            saved={saved}
            look={look}
            isLast={!letters.length && place === drafts.length - 1}
            onPress={reopen}
          />
        ))}
      </View>
      {!letters.length && !drafts.length && <Emptiness screen={screen} look={look} isSearched={wanted !== ''} />}
    </View>
  );
  // While letters are chosen, a row is disabled if its letter is unopened, an action runs or the
  // removal is being asked about. Outside choosing, `refs?.has` gives undefined, which the row
  // takes as 'show the actions'. Only the very first received letter under the 'closed' filter
  // becomes the shelf, and only if the look has one.
  const draw = ({ item: letter, index }: { item: SocialLetter; index: number }) => {
    const isOpened = mailboxOpened(letter);
    const ref = socialLetterRef(letter);
    // A received letter that was opened and not declined needs no status. Under the 'closed'
    // filter received letters show none either, but sent ones do: side 'peer' gives false there,
    // side 'me' gives true.
    const isReadNews = letter.from === 'peer' && isOpened && letter.declinedAt === undefined;
    return (
      <EnvelopeRow
        letter={letter}
        name={nameOf(letter.peer)}
        look={look}
        actions={actions}
        isChosen={refs?.has(ref)}
        isDisabled={refs !== undefined && (!isOpened || busy || confirm)}
        hasStatus={!isReadNews && (filter !== 'closed' || side === 'me')}
        isLast={index === letters.length - 1}
        isShelf={index === 0 && shelf !== undefined && side === 'peer' && filter === 'closed'}
      />
    );
  };
  return (
    <RowList
      data={letters}
      keyExtractor={socialLetterRef}
      renderItem={draw}
      drawDistance={DRAWN_AHEAD}
      ListHeaderComponent={head}
      ListFooterComponent={messages}
      ListFooterComponentStyle={styles.foot}
      renderScrollComponent={drawScroll}
      keyboardShouldPersistTaps="handled"
      style={styles.page}
    />
  );
}

/**
 * Defined once outside the page, so the list gets the same function on each render. The throttle
 * comes after the spread and so wins over what the list passes.
 */
const drawScroll = (props: ComponentProps<typeof ServiceScrollView>) => (
  // A browser tells of every move only when it is asked for.
  <ServiceScrollView {...props} scrollEventThrottle={1} />
);

/** What rows do. They are not drawn again for it. */
function useRowActions({ mailbox, selection, list }: SupportScreen): RowActions {
  const isChoosing = selection.refs !== undefined;
  // The same press opens a letter or, while choosing, flips its choice.
  const onPress = useSteadyHandler((letter: SocialLetter) =>
    isChoosing ? selection.toggle(letter) : mailbox.open(socialLetterRef(letter)),
  );
  const onLongPress = useSteadyHandler((letter: SocialLetter) => {
    // For an opened letter this also begins choosing, since a first toggle makes the set, so
    // `start` isn't needed.
    if (mailboxOpened(letter)) return selection.toggle(letter);
    if (isChoosing) return;
    selection.start();
    // An unopened letter can't be chosen itself, so a long press on it only begins choosing. Under
    // 'closed' there would be nothing to pick, hence the move to the opened ones.
    if (list.filter === 'closed') list.setFilter('opened');
  });
  const onFavorite = useSteadyHandler((letter: SocialLetter) => mailbox.toggleFavorite(letter, true));
  const onDraftSaved = useSteadyHandler(() => void mailbox.refreshSavedDrafts());
  // The object stays the same as long as the four handlers do, and a new one would reach all rows
  // as a changed prop.
  return useMemo(
    () => ({ onPress, onLongPress, onFavorite, onDraftSaved }),
    [onPress, onLongPress, onFavorite, onDraftSaved],
  );
}

function Emptiness({ screen, look, isSearched }: { screen: SupportScreen; look: RowLook; isSearched: boolean }) {
  const { s } = useSupportMailboxMetrics();
  const { list } = screen;
  const { palette, id, unit } = look;
  const { empty } = useEnvelopeAppearance('support');
  // The words come back untranslated and pass through `t` only where they are drawn.
  const { text, more } = emptyWords(list, isSearched);
  return (
    <View style={styles.empty}>
      <Image source={empty} resizeMode="contain" fadeDuration={0} style={{ width: '87%', height: 175 * unit }} />
      <SectionText matchIos style={[styles.nothing, { color: palette.ink, fontSize: s(20), lineHeight: s(26) }]}>
        {t(text)}
      </SectionText>
      {more && (
        <SupportMailboxButton secondary palette={palette} lookId={id} label={t(more.label)} onPress={more.show} />
      )}
    </View>
  );
}

/** Why there is nothing to be seen, and what shows more. */
function emptyWords(
  { side, filter, setQuery, setFilter, sideCount }: SupportScreen['list'],
  isSearched: boolean,
): { text: string; more?: { label: string; show: () => void } } {
  // Checked first, because a search can come up empty while the side has letters. It clears the
  // text with an empty string, so the field stays open for another try.
  if (isSearched) return { text: 'Ничего не найдено', more: { label: 'Сбросить поиск', show: () => setQuery('') } };
  // With nothing on this side at all, no filter could show more, so no button is offered.
  if (!sideCount()) return { text: 'Здесь пока нет конвертов' };
  if (side === 'peer' && filter === 'closed') {
    return {
      text: 'Все полученные письма уже открыты',
      more: { label: 'Показать открытые', show: () => setFilter('opened') },
    };
  }
  // What remains is a side with letters but none under this filter. Sent letters widen to 'all';
  // received ones go to 'closed', so an empty 'opened' leads to those still waiting.
  const [label, wider] = side === 'me' ? (['Все', 'all'] as const) : (['Не открыты', 'closed'] as const);
  return { text: 'В этом разделе пока нет конвертов', more: { label, show: () => setFilter(wider) } };
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  head: { gap: GAP, paddingHorizontal: PAGE_MARGIN },
  foot: { paddingHorizontal: PAGE_MARGIN, paddingBottom: GAP },
  // It goes on behind the tabs.
  joined: { marginBottom: -GAP },
  empty: { alignItems: 'center', gap: 14, paddingTop: 12 },
  nothing: { fontFamily: bookFace, fontWeight: '600', textAlign: 'center' },
});
