import { useEffect, useState } from 'react';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import type { ContactActions } from '@/screens/shell/screen-properties';
import { useNotice } from '@/ui/kit/hooks/use-task';

const NOTICE_MS = 4000;

export type Favorites = {
  /** Who the open question is about. */
  candidate: Contact | undefined;
  /** Who has just become a favourite, or was one already; translated. */
  notice: string;
  /** Asks before somebody becomes a favourite, or is none any more. */
  requestFavorite: (contact: Contact) => void;
  confirmFavorite: (contact: Contact) => Promise<void>;
  favoriteNoticeFor: (contact: Contact) => void;
  close: () => void;
};

/** Changes the favourites for all tabs of the home screen. */
export function useFavorites(onFavorite: ContactActions['onFavorite']): Favorites {
  const [candidate, setCandidate] = useState<Contact>();
  const [notice, say] = useNotice();
  useEffect(() => {
    if (!notice) return;
    const end = setTimeout(() => say(''), NOTICE_MS);
    return () => clearTimeout(end);
  }, [notice, say]);

  const favoriteNoticeFor = ({ name, favorite }: Contact) =>
    say(name + t(favorite ? ' уже в избранном' : ' — в избранном'));
  return {
    candidate,
    notice: notice?.text ?? '',
    requestFavorite(contact) {
      say('');
      setCandidate(contact);
    },
    async confirmFavorite(contact) {
      await onFavorite(contact, !contact.favorite);
      if (!contact.favorite) favoriteNoticeFor(contact);
    },
    favoriteNoticeFor,
    close: () => setCandidate(undefined),
  };
}
