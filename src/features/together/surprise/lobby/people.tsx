/*
 * Lets the user tick several single contacts and narrow the list with a search. Only the search
 * text is kept here; the ticks come from `selectedIds`, and each press hands a complete new list
 * to `onSelect`. The search hides rows without touching the selection, so a contact who is
 * filtered out stays chosen.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { EXPERIMENT_MAX_PARTICIPANTS } from '@/model/activities/experiment/packet';
import { Avatar } from '@/ui/kit/people/avatar';
import { RolesLabel } from '../look/cards';
import { RolesSearch } from '../look/fields';
import { RolesGlyph } from '../look/glyph';
import { RolesParts } from '../look/parts';
import { RolesArt } from '../look/pictures';
import { useRolesLook } from '../look/roles-look';
import { RolesRow } from '../look/row';
import { isGroup, LobbyPage, type LobbyView, NextButton } from './lobby-page';

/** Contacts, of whom several can be chosen. */
export function ChoosePeople(view: LobbyView) {
  const { choices, selectedIds, onSelect, busy } = view;
  const { people: page } = useRolesLook().pages;
  const [search, setSearch] = useState('');
  // Both sides are compared in lower case. An empty search, or one of spaces alone, is part of
  // every name and so shows all contacts.
  const wanted = search.trim().toLowerCase();
  const found = choices.filter(source => !isGroup(source) && source.name.toLowerCase().includes(wanted));
  // The user is one of the participants.
  const isFull = selectedIds.length >= EXPERIMENT_MAX_PARTICIPANTS - 1;
  // A full list disables only the rows that aren't ticked, so that someone can still be taken out
  // to make room. The photo is looked up by the key of the peer, because the participants include
  // the user too.
  const rows = found.map(({ id, name, chat, participants, writable }) => {
    const isChosen = selectedIds.includes(id);
    return (
      <RolesRow
        key={id}
        id={`together-recipient-${id}`}
        variant="contact"
        selectionMode="checkbox"
        title={name}
        leading={
          <Avatar name={name} photo={participants.find(({ publicKey }) => publicKey === chat.peer)?.photo} size={40} />
        }
        trailing={<RolesGlyph kind={isChosen ? 'checkedBox' : 'emptyBox'} />}
        selected={isChosen}
        disabled={busy || !writable || (isFull && !isChosen)}
        onPress={() => onSelect(isChosen ? selectedIds.filter(each => each !== id) : [...selectedIds, id])}
      />
    );
  });
  return (
    <LobbyPage error={view.error} scene="people" title={t('Выбрать людей')}>
      <RolesParts
        page={page}
        parts={{
          search: <RolesSearch label={t('Найти участника')} value={search} onChangeText={setSearch} />,
          list: rows.length ? rows : <RolesLabel>{t('Никого не нашли')}</RolesLabel>,
          tools: <RolesArt kind="detail" width={88} height={56} />,
          privacy: (
            <View style={styles.words}>
              <RolesLabel small>{t('Для сюрприза оставьте получателя вне списка')}</RolesLabel>
            </View>
          ),
          next: <NextButton {...view} to="review" />,
        }}
      />
    </LobbyPage>
  );
}

/**
 * A View in React Native doesn't shrink by default. This lets the words wrap where the look puts
 * them beside something else in a row.
 */
const styles = StyleSheet.create({ words: { flexShrink: 1 } });
