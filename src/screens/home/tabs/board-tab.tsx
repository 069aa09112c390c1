/*
 * Filters the contacts by the search text and passes them to the list, with notices, invitation,
 * account panel, search field and empty-state texts as the list's header. The query belongs to the
 * parent; only the open question about removing somebody is kept here. That question starts when
 * the list calls onRemove, and its answers lead to removing, blocking or closing. Making somebody
 * a favourite goes through the shared favorites object instead, whose dialog is drawn by the home
 * screen.
 */
import { type ReactNode, type Ref, useMemo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { setBlocked } from '@/chat/personal/messenger/blocked-contacts';
import { t } from '@/core/i18n/language';
import { contactQueryMatcher } from '@/model/contacts/contact-query';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { ContactRemoval, type ContactRemovalRequest } from '@/screens/people/removal/contact-removal';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import type { HomeScreenProps } from '@/screens/shell/screen-properties';
import { useSignInOffer } from '@/screens/shell/sign-in-offer';
import { SearchField } from '@/ui/kit/controls/search-field';
import { AccountKeyboardViewport } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CloseContacts } from '../board/close-contacts';
import type { ContactListHandle } from '../board/contact-list';
import type { Favorites } from '../use-favorites';
import { FirstContact } from './first-contact';
import { PendingInvitation } from './pending-invitation';

type BoardTabProps = Pick<
  HomeScreenProps,
  'settings' | 'contacts' | 'onOpen' | 'onFavorite' | 'onDelete' | 'onReorder' | 'onSound' | 'pending' | 'onInvitation'
> & {
  query: string;
  onQuery: (query: string) => void;
  availableWidth: number;
  list: Ref<ContactListHandle>;
  /** The server doesn't know this profile, or no longer. */
  needsAccount: boolean;
  /**
   * Owned by the home screen, so an open question doesn't end with this tab. While it has a
   * candidate, the list is told that favourites are busy.
   */
  favorites: Favorites;
  /** Above the list. */
  notices: ReactNode;
};

/** The contacts, what looks for one of them, and what leads to the first. */
export function BoardTab(props: BoardTabProps) {
  const { settings, contacts, query, onQuery, needsAccount, favorites, notices, pending } = props;
  const { onOpen, onFavorite, onDelete, onReorder, onSound } = props;
  const messenger = useMessengerSource();
  // Undefined means that no question is open. The request keeps the contact as it was when asked
  // about.
  const [removal, setRemoval] = useState<ContactRemovalRequest>();
  const canSignInAgain = useSignInOffer() !== undefined;
  // Spaces alone don't count as a search: "  " shows everybody, while " an" filters with the query
  // exactly as typed.
  const isSearching = query.trim() !== '';
  // Without a search the contacts array itself is passed on, so the list sees a new array only
  // when the contacts change.
  const shown = useMemo(
    () => (isSearching ? contacts.filter(contactQueryMatcher(query)) : contacts),
    [contacts, query, isSearching],
  );

  // Looks the contact up again by public key and passes on the current record, not the one saved
  // in the request. The kind 'favorite' only takes the mark away; any other kind deletes the
  // contact. If nobody is found, nothing happens.
  const remove = async ({ contact: { publicKey }, kind }: ContactRemovalRequest) => {
    // They may have gone while the question was open.
    const contact = contacts.find(known => known.publicKey === publicKey);
    if (contact) await (kind === 'favorite' ? onFavorite(contact, false) : onDelete(contact));
  };
  // The hub is taken from the messenger at the moment of the answer, not when the question was
  // opened.
  const block = ({ contact }: ContactRemovalRequest) => setBlocked(messenger.current().hub, contact.publicKey, true);
  // A pending invitation displaces both the account panel and the first-contact text. With no
  // contacts and no invitation, needsAccount decides between those two, and an available sign-in
  // offer hides the panel. The search field depends on contacts rather than shown: 5 contacts and
  // 0 matches keep the field, so the query can still be changed, and add the text that nobody was
  // found.
  const header = (
    <View style={styles.head}>
      {notices}
      {pending && <PendingInvitation name={pending.name} onOpen={props.onInvitation} />}
      {needsAccount && !pending && !canSignInAgain && <AccountPanel mode={settings.mode} />}
      {contacts.length > 0 && (
        <SearchField
          label={t('Поиск собеседника')}
          placeholder={t('Найти близкого')}
          query={query}
          onChange={onQuery}
        />
      )}
      {contacts.length > 0 && shown.length === 0 && (
        <SectionText style={g.body}>{t('Никого не нашли. Попробуйте другое имя.')}</SectionText>
      )}
      {contacts.length === 0 && !needsAccount && !pending && <FirstContact />}
    </View>
  );
  return (
    <AccountKeyboardViewport>
      <CloseContacts
        contacts={shown}
        searching={isSearching}
        availableWidth={props.availableWidth}
        onOpen={onOpen}
        onRemove={setRemoval}
        onFavorite={favorites.requestFavorite}
        onReorder={onReorder}
        onSound={onSound}
        favoriteBusy={favorites.candidate !== undefined}
        listHeader={header}
        listScrollRef={props.list}
      />
      {removal && (
        <ContactRemoval
          request={removal}
          onConfirm={() => remove(removal)}
          onBlock={() => block(removal)}
          onClose={() => setRemoval(undefined)}
        />
      )}
    </AccountKeyboardViewport>
  );
}

const styles = StyleSheet.create({ head: { gap: uiSize(12), paddingVertical: uiSize(12) } });
