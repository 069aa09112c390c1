/*
 * Draws the mailbox list: controls, search field, saved drafts, waiting letters and the album, in
 * that order. The letters arrive already chosen by side and filter in the shared list state; here
 * they are narrowed by the search, cut to a portion, and only then divided into waiting and opened
 * ones. Choices made in the controls go back to that list state, while the number of letters shown
 * is kept here. When neither letters nor drafts are left, a panel explains why and may lead to
 * another filter.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useContacts } from '@/model/contacts/use-account';
import type { SavedMailboxDraft } from '@/model/letters/drafts/draft-repository';
import type { MailboxFilter } from '@/model/letters/mailbox-list';
import { mailboxOpened } from '@/model/letters/social-letter';
import { Icon } from '@/ui/kit/icons/icon';
import { TogetherEnvelopeArt } from '../../letter/envelope-art';
import { useEnvelopeAppearance } from '../../look/appearance';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { PAGE_MARGIN, useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import { LetterField } from '../letter-field';
import { MailboxListControls } from '../list-controls';
import { nameOf } from '../name-of';
import { Album } from './album';
import { JointText } from './joint-text';
import type { JointMailbox } from './use-together-mailbox';
import { WaitingLetters } from './waiting-letters';

/** So many letters are drawn at first, and more with each press. */
const PORTION = 30;

/** All letters of a side: those that wait, and below them the album. */
export function ListPage({ joint, hasMasthead }: { joint: JointMailbox; hasMasthead: boolean }) {
  const { id, palette, Masthead } = useEnvelopeAppearance('together');
  const { selection, list } = joint;
  const { side, filter, query, drafts } = list;
  const { value: contacts } = useContacts();
  // An undefined query means that the search field is closed, while an empty one keeps it open.
  // Both give '' here, as does a query of spaces, and since every string includes '', nothing is
  // filtered out then.
  const wanted = query?.trim().toLowerCase() ?? '';
  const found = list.found.filter(({ title, peer }) => {
    // The name comes from the contacts and not from the letter, so a letter is found under the
    // name that the contact has now. The line break between title and name keeps a match from
    // running from the end of one into the start of the other.
    const name = nameOf(contacts?.find(({ publicKey }) => publicKey === peer));
    return `${title}\n${name}`.toLowerCase().includes(wanted);
  });
  // Another list begins with its first letters.
  const place = [side, filter, wanted].join();
  // The count is stored with the list it was raised for, so no effect is needed to reset it. With
  // 70 letters, one press shows 60; another filter or search no longer matches the stored place
  // and starts at 30. Going back without a press in between finds the 60 again.
  const [portion, setPortion] = useState({ place, shown: PORTION });
  const shown = portion.place === place ? portion.shown : PORTION;
  // The portion is counted over waiting and opened letters together, before they are parted below.
  // Of 30 entries, 4 may be waiting and 26 in the album.
  const entries = found.slice(0, shown);
  return (
    <View
      testID={filter === 'opened' ? 'together-album' : 'together-list'}
      style={[styles.page, !hasMasthead && styles.first]}
    >
      {hasMasthead && (
        <View style={styles.masthead}>
          <Masthead title={t('Откроем вместе')} />
        </View>
      )}
      <MailboxListControls
        mode="together"
        side={side}
        filter={filter}
        open={list.isMenuOpen}
        setOpen={list.setMenuOpen}
        busy={selection.busy}
        onSide={each => list.choose(each)}
        onFilter={next => list.choose(side, next)}
        count={list.count}
      />
      {query !== undefined && (
        <LetterField
          testID="together-search"
          label={t('Поиск конвертов')}
          placeholder={t('Название или имя')}
          palette={palette}
          value={query}
          onChangeText={list.setQuery}
        />
      )}
      {drafts.map(draft => (
        <DraftRow
          key={draft.id}
          saved={draft}
          disabled={selection.refs !== undefined}
          onPress={() => joint.reopen(draft.id)}
        />
      ))}
      <WaitingLetters joint={joint} letters={entries.filter(letter => !mailboxOpened(letter))} />
      <Album joint={joint} letters={entries.filter(mailboxOpened)} />
      {!entries.length && !drafts.length && (
        <Empty joint={joint} isSearching={wanted !== ''} hasLetters={list.sideCount() > 0} />
      )}
      {found.length > shown && (
        <SupportMailboxButton
          testID="together-load-more"
          secondary
          label={t('Показать ещё')}
          palette={palette}
          lookId={id}
          onPress={() => setPortion({ place, shown: shown + PORTION })}
        />
      )}
    </View>
  );
}

type DraftRowProps = { saved: SavedMailboxDraft; disabled: boolean; onPress: () => void };

/**
 * A draft is named by its title, else by its text, else as a new envelope; trimming makes a title
 * of spaces count as none. The row can't be pressed while letters are being selected.
 */
function DraftRow({ saved: { id, draft }, disabled, onPress }: DraftRowProps) {
  const { palette, paper, edge } = useEnvelopeAppearance('together');
  return (
    <Pressable
      testID={`together-draft-${id}`}
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={[styles.draft, { backgroundColor: paper, borderColor: edge }, disabled && styles.faded]}
    >
      <Icon name="envelope" size={33} color={palette.accent} />
      <View style={styles.fill}>
        <JointText numberOfLines={2} style={styles.draftTitle}>
          {draft.title.trim() || draft.text.trim() || t('Новый конверт')}
        </JointText>
        <JointText secondary>{t('Черновик')}</JointText>
      </View>
    </Pressable>
  );
}

type EmptyProps = { joint: JointMailbox; isSearching: boolean; hasLetters: boolean };

/**
 * The button either empties the query, which leaves the search field open, or keeps the side and
 * changes the filter.
 */
function Empty({ joint, isSearching, hasLetters }: EmptyProps) {
  const { id, palette, paper, hasRoomInList } = useEnvelopeAppearance('together');
  // The picture leaves 28 for the panel's padding of 14 on both sides and grows no further than
  // 280: a content width of 300 gives 272, one of 400 gives 280.
  const { contentWidth } = useSupportMailboxMetrics();
  const { list } = joint;
  const { title, detail, button, run } = emptyWords(list, isSearching, hasLetters);
  return (
    <View style={[styles.empty, { backgroundColor: paper }]}>
      {hasRoomInList && <TogetherEnvelopeArt size={Math.min(contentWidth - 28, 280)} />}
      <JointText centred>{t(title)}</JointText>
      <JointText secondary centred>
        {t(detail)}
      </JointText>
      {button && (
        <SupportMailboxButton
          secondary
          label={t(button)}
          palette={palette}
          lookId={id}
          onPress={() => (run === 'search' ? list.setQuery('') : list.choose(list.side, run))}
        />
      )}
    </View>
  );
}

/**
 * The button and run are set together or both left out; run is what a press leads to.
 */
type EmptyWords = { title: string; detail: string; button?: string; run?: MailboxFilter | 'search' };

/** What a list without letters says, in Russian, and where it leads. */
function emptyWords({ side, filter }: JointMailbox['list'], isSearching: boolean, hasLetters: boolean): EmptyWords {
  // The cases go from narrow to wide, and their order matters: a search without results is
  // answered first, whatever the side holds, and the two cases for a side with letters come before
  // those for an empty one.
  const isAlbum = filter === 'opened';
  const surprise = 'Приготовьте сюрприз. Откройте его вдвоём.';
  const album = 'Открытые конверты останутся в альбоме.';
  if (isSearching) {
    return {
      title: 'Ничего не найдено',
      detail: 'Попробуйте другое название или имя.',
      button: 'Сбросить поиск',
      run: 'search',
    };
  }
  // This must stand before the general case below, whose button for received letters leads to
  // 'closed', the very filter that is empty here.
  if (hasLetters && side === 'peer' && filter === 'closed') {
    return { title: 'Все полученные письма уже открыты', detail: surprise, button: 'Показать открытые', run: 'opened' };
  }
  if (hasLetters) {
    // The const assertions keep run as the literal 'all' or 'closed', which the result type
    // demands, instead of a plain string.
    const other =
      side === 'me' ? ({ button: 'Все', run: 'all' } as const) : ({ button: 'Не открыты', run: 'closed' } as const);
    return { title: 'В этом разделе пока нет конвертов', detail: isAlbum ? album : surprise, ...other };
  }
  // From here on the side has no letters at all, so no other filter could show more and no button
  // is offered.
  if (isAlbum) return { title: 'Здесь будут ваши общие моменты', detail: album };
  return { title: 'Здесь пока нет конвертов', detail: surprise };
}

/**
 * The masthead's negative margin takes back the page margin on both sides. The first style adds
 * space at the top only when there is no masthead.
 */
const styles = StyleSheet.create({
  page: { gap: 14, paddingBottom: 14 },
  first: { paddingTop: 14 },
  masthead: { marginHorizontal: -PAGE_MARGIN },
  draft: { flexDirection: 'row', alignItems: 'center', gap: 12, padding: 12, borderWidth: 1, borderRadius: 12 },
  draftTitle: { fontWeight: '600' },
  faded: { opacity: 0.5 },
  fill: { flex: 1 },
  empty: { alignItems: 'center', gap: 12, padding: 14, borderRadius: 14 },
});
