/*
 * Opens a searchable list of contacts next to an anchor and writes the chosen one into the letter.
 * The contacts come from `useLetterContacts`, the typed query narrows and sorts them, and a press
 * on a row updates the mailbox and then dismisses the menu. Only the query is kept here; whether
 * the menu is open is the caller's to decide.
 */
import { type RefObject, useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { sortContacts } from '@/model/contacts/contact-order';
import { contactQueryMatcher } from '@/model/contacts/contact-query';
import type { Contact } from '@/model/contacts/contact-record';
import { AvatarPicture } from '@/ui/kit/people/avatar-picture';
import { SectionText } from '@/ui/kit/text/section-text';
import { AnchoredMenu } from '@/ui/kit/windows/anchored-menu';
import type { Mailbox } from '../drafts/use-mailbox';
import type { EnvelopePalette } from '../looks/envelope-look';
import { useLetterContacts } from '../runtime/use-letter-contacts';
import { LetterField } from './letter-field';
import { MailboxMenuItem, menuBox } from './menu-item';

type RecipientMenuProps = {
  /**
   * Only these two are needed: `mode` for the test id, `update` to store the choice.
   */
  mailbox: Pick<Mailbox, 'mode' | 'update'>;
  palette: EnvelopePalette;
  anchor: RefObject<View | null>;
  open: boolean;
  onDismiss: () => void;
};

/** Asks who gets the letter. */
export function RecipientMenu({ mailbox, palette, anchor, open, onDismiss }: RecipientMenuProps) {
  // `People` is mounted only while the menu is open, so each opening starts with an empty query
  // and a closed menu does no sorting.
  return (
    <AnchoredMenu
      anchor={anchor}
      open={open}
      onDismiss={onDismiss}
      label={t('Собеседник')}
      testID={`${mailbox.mode}-recipient-menu`}
      style={menuBox(palette)}
    >
      {open && (
        <People
          palette={palette}
          onChoose={({ publicKey }) => {
            // Both fields go in one update, so the key is never stored without the mark that it
            // was chosen.
            mailbox.update({ peer: publicKey, peerChosen: true });
            onDismiss();
          }}
        />
      )}
    </AnchoredMenu>
  );
}

/**
 * The line about nobody being found also shows when there are no contacts at all, not just after a
 * search without a match.
 */
function People({ palette, onChoose }: { palette: EnvelopePalette; onChoose: (contact: Contact) => void }) {
  const [query, setQuery] = useState('');
  const contacts = useLetterContacts();
  // Sorting is repeated only when the contacts or the query change.
  const people = useMemo(() => peopleFor(contacts, query), [contacts, query]);
  return (
    <>
      <View style={styles.search}>
        <LetterField label={t('Поиск собеседника')} palette={palette} value={query} onChangeText={setQuery} />
      </View>
      {people.length === 0 && (
        <SectionText matchIos style={[styles.nobody, { color: palette.muted }]}>
          {t('Контакты не найдены.')}
        </SectionText>
      )}
      {people.map(contact => (
        <MailboxMenuItem
          key={contact.publicKey}
          label={contact.name}
          palette={palette}
          onPress={() => onChoose(contact)}
        >
          <AvatarPicture name={contact.name} photo={contact.photo || contact.profilePhoto} size={32} />
        </MailboxMenuItem>
      ))}
    </>
  );
}

/** Those whom people are closest to come first, unless they look for somebody. */
function peopleFor(contacts: readonly Contact[], query: string): readonly Contact[] {
  // A query of spaces alone counts as none. A real search mixes favourites with the others in a
  // single sorted list.
  if (query.trim()) return sortContacts(contacts.filter(contactQueryMatcher(query)));
  // The two filters are opposites, so nobody is listed twice or left out. Two favourites and five
  // others give seven rows, with the favourites in the first two.
  return [
    ...sortContacts(
      contacts.filter(({ favorite }) => favorite),
      'favorites',
    ),
    ...sortContacts(
      contacts.filter(({ favorite }) => !favorite),
      'contacts',
    ),
  ];
}

const styles = StyleSheet.create({
  search: { padding: 8 },
  nobody: { padding: 14, fontSize: 15, lineHeight: 20 },
});
