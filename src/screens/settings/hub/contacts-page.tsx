/*
 * Lists the contacts, each in a row that opens an editor for that person. The page remembers only
 * the public key of the person being edited and looks the record up in `contacts` on each render,
 * so the editor works on the current record and goes away if the contact does. Changes leave
 * through `onUpdate`; nothing is stored here.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { ContactEditor } from '@/screens/contact/card/contact-editor';
import type { ContactActions } from '@/screens/shell/screen-properties';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { RowGroup, rowLooks } from './settings-row';

type ContactsPageProps = Pick<ContactActions, 'onUpdate'> & { contacts: readonly Contact[] };

/** How the user's contacts are called and look here. */
export function ContactsPage({ contacts, onUpdate }: ContactsPageProps) {
  // A key and not the contact itself, since a held record would go stale once the list is
  // replaced.
  const [editedKey, setEditedKey] = useState<string>();
  // Undefined both when nobody is being edited and when the key has left the list. Either way no
  // editor is drawn.
  const edited = contacts.find(({ publicKey }) => publicKey === editedKey);
  // The last of them has gone meanwhile.
  if (!contacts.length) return <SectionText style={g.body}>{t('Здесь будут ваши близкие')}</SectionText>;
  // The editor stands beside the list and not inside a row, so there is at most one.
  return (
    <>
      <SectionText style={g.body}>
        {t('Выберите человека, чтобы изменить фото, подпись или добавить его в избранные.')}
      </SectionText>
      <RowGroup>
        {contacts.map(({ publicKey, name, photo, profilePhoto, favorite, service }) => {
          const edit = () => setEditedKey(publicKey);
          // The support contact's avatar gets no peer, profile photo or press handler. It is drawn
          // inside the row's pressable, so a touch on it still opens the editor.
          const isSupport = service === 'support';
          // Other avatars handle presses themselves and so stand beside the pressable; inside it,
          // one touch target would be nested in another. Both call the same `edit`.
          const picture = (
            <Avatar
              name={name}
              photo={photo}
              size={uiSize(44)}
              {...(!isSupport && { peer: publicKey, profilePhoto, onPress: edit })}
            />
          );
          return (
            <View key={publicKey} style={rowLooks.row}>
              {!isSupport && picture}
              <Pressable
                accessibilityRole="button"
                accessibilityLabel={t('Оформить контакт: {0}', [name])}
                onPress={edit}
                style={({ pressed }) => [styles.person, pressed && styles.pressed]}
              >
                {/* It has no menu of its own. */}
                {isSupport && picture}
                <SectionText numberOfLines={1} style={[g.label, g.flex]}>
                  {name}
                </SectionText>
                {favorite && <Icon filled name="star" size={18} color={colors.blue} />}
                <Icon name="chevron" size={17} color={colors.muted} />
              </Pressable>
            </View>
          );
        })}
      </RowGroup>
      {edited && (
        <ContactEditor
          contact={edited}
          onSave={changes => onUpdate(edited, changes)}
          onClose={() => setEditedKey(undefined)}
        />
      )}
    </>
  );
}

/**
 * `person` takes the width the avatar leaves. Its least height of 52 exceeds the avatar's 44, and
 * both grow with the UI scale.
 */
const styles = StyleSheet.create({
  person: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: uiSize(12), minHeight: uiSize(52) },
  pressed: { opacity: 0.6 },
});
