/*
 * Shows a searchable list of people, remembers the one that was tapped and hands that contact to
 * sendContact when the button is pressed. The query and the choice live in the component, so both
 * are gone once the section is left.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import { PersonList, PersonRow, PersonSearch } from '@/screens/actions/shared/person-row';
import { Button } from '@/ui/kit/controls/button';

type ContactsSectionProps = { isBusy: boolean; sendContact: (contact: Contact) => Promise<void> };

/** Whose card is to be sent. */
export function ContactsSection({ isBusy, sendContact }: ContactsSectionProps) {
  const { value: contacts = [] } = useContacts();
  const [query, setQuery] = useState('');
  // The choice doesn't depend on the query: whoever was tapped stays chosen while a search hides
  // their row.
  const [chosen, setChosen] = useState<Contact>();
  const wanted = query.toLowerCase();
  // Any part of the name matches, whatever the case: "an" finds both "Anna" and "Ivan".
  const shown = contacts.filter(contact => isPerson(contact) && contact.name.toLowerCase().includes(wanted));
  return (
    <>
      <PersonSearch
        label={t('Найти контакт для отправки')}
        placeholder={t('Найти контакт')}
        query={query}
        onChange={setQuery}
      />
      <PersonList>
        {shown.map(contact => (
          <PersonRow
            key={contact.publicKey}
            label={t('Выбрать контакт: ') + contact.name}
            name={contact.name}
            photo={contact.photo}
            isChosen={contact.publicKey === chosen?.publicKey}
            disabled={isBusy}
            onPress={() => setChosen(contact)}
          />
        ))}
      </PersonList>
      <Button disabled={isBusy || !chosen} onPress={() => chosen && void sendContact(chosen)}>
        {t('Отправить контакт')}
      </Button>
    </>
  );
}
