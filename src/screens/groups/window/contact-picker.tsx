/*
 * Lets the user tick contacts, with a search field and an optional limit. The selection belongs to
 * the parent: each toggle hands `onChange` a whole new array, and only the search text is kept
 * here. When the contact list changes, chosen people who are no longer in it are taken out of the
 * selection through the same `onChange`. All rows share one `toggle`, which works out from the
 * public key whether to add or remove.
 */
import { useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import { PersonSearch } from '@/screens/actions/shared/person-row';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { memo } from '@/ui/theme/look';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type GroupContactPickerProps = {
  /** Public keys that are never offered. */
  excluded: readonly string[];
  /**
   * In the order of choosing: whoever is ticked goes to the end.
   */
  selected: readonly Contact[];
  /**
   * Gets a new array; `selected` itself isn't changed.
   */
  onChange: (selection: Contact[]) => void;
  /**
   * Stops all rows, whereas a full selection stops only those that aren't chosen.
   */
  disabled?: boolean;
  /** The most that may be chosen. */
  limit?: number;
  /**
   * Makes the avatars, names and rows smaller; it has no effect on who can be chosen.
   */
  compact?: boolean;
};

/** Chooses some of the user's contacts. Whoever is chosen stays so when the search hides them. */
export function GroupContactPicker(props: GroupContactPickerProps) {
  const { excluded, selected, onChange, disabled = false, limit, compact = false } = props;
  const { value: contacts, isUnreadable } = useContacts();
  const [query, setQuery] = useState('');
  // Without a contact list this gives undefined, which would pass for "not a contact". Callers
  // have to check `contacts` first.
  const isContact = (person: Contact) => contacts?.some(({ publicKey }) => publicKey === person.publicKey);
  // The check for `contacts` keeps a list that isn't there yet from emptying the selection.
  // `onChange` is called only when somebody is really gone: with a and b chosen and b no longer a
  // contact, it gets [a].
  const dropGone = useSteadyHandler(() => {
    if (contacts && !selected.every(isContact)) onChange(selected.filter(isContact));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever is no contact any more isn't chosen either
  useEffect(dropGone, [contacts]);
  // Compared by key and not by object, since a chosen record may be an older copy of the one in
  // the list.
  const chosen = new Set(selected.map(({ publicKey }) => publicKey));
  const offered = (contacts ?? []).filter(
    contact =>
      isPerson(contact) &&
      !excluded.includes(contact.publicKey) &&
      contact.name.toLowerCase().includes(query.toLowerCase()),
  );
  // Tests for undefined rather than truthiness, so that a limit of 0 means nobody may be chosen.
  // With a limit of 3 and three chosen, the other rows are disabled, but a chosen one can still be
  // unticked to make room.
  const isFull = limit !== undefined && selected.length >= limit;
  const toggle = useSteadyHandler((contact: Contact) => {
    // Leaving the contact out first shows which case it is. From [a, b], pressing b leaves the
    // shorter [a], which is the new selection; pressing c leaves both, so c is appended and the
    // result is [a, b, c].
    const rest = selected.filter(({ publicKey }) => publicKey !== contact.publicKey);
    onChange(rest.length < selected.length ? rest : [...selected, contact]);
  });
  // The count comes from `selected` and not from the rows, so it includes people the search hides.
  // Two chosen with a limit of 5 ends in "2 / 5".
  return (
    <View style={styles.picker}>
      {isUnreadable && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t('Не удалось открыть список собеседников. Ваши данные сохранены.')}
        </TransientNotice>
      )}
      <PersonSearch label={t('Найти контакт')} placeholder={t('Найти контакт')} query={query} onChange={setQuery} />
      <SectionText style={g.small}>
        {`${t('Выбрано:')} ${selected.length}${limit === undefined ? '' : ` / ${limit}`}`}
      </SectionText>
      {offered.map(contact => {
        const isChosen = chosen.has(contact.publicKey);
        return (
          <ContactRow
            key={contact.publicKey}
            contact={contact}
            isChosen={isChosen}
            isDisabled={disabled || (isFull && !isChosen)}
            isCompact={compact}
            onToggle={toggle}
          />
        );
      })}
      {offered.length === 0 && <SectionText style={g.body}>{t('Нет контактов для добавления.')}</SectionText>}
    </View>
  );
}

type ContactRowProps = {
  contact: Contact;
  isChosen: boolean;
  isDisabled: boolean;
  isCompact: boolean;
  /**
   * Is given the contact, so one function can serve all rows.
   */
  onToggle: (contact: Contact) => void;
};

const ContactRow = memo(function ContactRow(props: ContactRowProps) {
  const { contact, isChosen, isDisabled, isCompact, onToggle } = props;
  const { name, photo, profilePhoto, publicKey } = contact;
  // The avatar calls this too and isn't told that the row is disabled, so the check has to be made
  // here as well as by the `Pressable`.
  const toggle = () => {
    if (!isDisabled) onToggle(contact);
  };
  // The contact's own `photo` goes before `profilePhoto`. The part beside the avatar is at least
  // 44 high, whatever the scale makes of 46 or 54.
  return (
    <View style={[styles.row, isChosen && { backgroundColor: colors.blueLight }, isDisabled && styles.dimmed]}>
      <Avatar
        name={name}
        photo={photo ?? profilePhoto}
        profilePhoto={profilePhoto}
        peer={publicKey}
        size={uiSize(isCompact ? 34 : 42)}
        onPress={toggle}
        longPressOnly
      />
      <Pressable
        {...choiceProps('checkbox', isChosen)}
        accessibilityLabel={name}
        disabled={isDisabled}
        onPress={toggle}
        style={[styles.choice, { minHeight: Math.max(44, uiSize(isCompact ? 46 : 54)) }]}
      >
        <SectionText
          numberOfLines={1}
          style={[styles.name, { fontSize: uiSize(isCompact ? 15 : 17), color: colors.ink }]}
        >
          {name}
        </SectionText>
        <View style={[looks.box, isChosen && looks.chosen]}>
          {isChosen && <Icon name="check" size={16} color={colors.onAccent} />}
        </View>
      </Pressable>
    </View>
  );
});

/**
 * Ticking changes only colours. The border stays 2 wide, so the box keeps its size and the row
 * doesn't shift.
 */
const looks = themedStyles(() => ({
  box: {
    width: uiSize(24),
    height: uiSize(24),
    borderRadius: uiSize(12),
    borderWidth: 2,
    borderColor: colors.muted,
    alignItems: 'center',
    justifyContent: 'center',
  },
  chosen: { borderColor: colors.blue, backgroundColor: colors.blue },
}));

/**
 * `dimmed` is put on the whole row, so the avatar fades together with the name. The name takes the
 * free width, which keeps the boxes in one column.
 */
const styles = StyleSheet.create({
  picker: { gap: uiSize(8) },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    paddingHorizontal: uiSize(8),
    borderRadius: uiSize(14),
  },
  choice: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
  name: { flex: 1 },
  dimmed: { opacity: 0.5 },
});
