/*
 * Holds each field as local state, filled when the window opens, and compares it with a snapshot
 * of the contact from that moment. The comparison has two uses: it tells whether closing must ask
 * first, and it yields the partial record for onSave, so untouched fields are never written back.
 * Saving validates, waits for onSave and only then closes. A failure in any of these steps becomes
 * the error text in the form, and the window stays open with what was typed.
 */
import { type ReactNode, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { ContactChanges } from '@/model/contacts/contact-list';
import { type Contact, validBirthday, validContactPhone } from '@/model/contacts/contact-record';
import { PhotoPicker } from '@/screens/people/pictures/photo-picker';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import { focusInto } from '@/ui/kit/keyboard/focus';
import { ServiceScrollView } from '@/ui/kit/keyboard/service-scroll-view';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText, SectionTextInput, SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { MenuBackdrop } from '@/ui/kit/windows/anchored-menu';
import { useAskingClose } from '@/ui/kit/windows/ask-to-discard';
import { SequencedModal } from '@/ui/kit/windows/sequenced-modal';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { ContactBirthdayInput } from './birthday-input';

type ContactEditorProps = {
  /**
   * May be replaced by a newer record while the window is open. The pictures follow it, but the
   * text fields keep what they started with.
   */
  contact: Contact;
  /** Takes what was changed, and fails with a text for the user. */
  onSave: (changes: ContactChanges) => Promise<void>;
  /**
   * Called after a successful save, or when the window is left without saving.
   */
  onClose: () => void;
};

/** A window in which people note for themselves how a contact is called, looks and can be reached. */
export function ContactEditor({ contact, onSave, onClose }: ContactEditorProps) {
  // A name that the contact publishes while the window is open is no change of the user's.
  const [opened] = useState(contact);
  // The contact gives only the first value here; later renders ignore it, so an update can't
  // overwrite what is being typed. Missing values become '' or false, exactly as in changesOf. If
  // the two differed, an untouched field would count as changed.
  const [name, setName] = useState(contact.name);
  const [phone, setPhone] = useState(contact.phone ?? '');
  const [birthday, setBirthday] = useState(contact.birthday ?? '');
  const [note, setNote] = useState(contact.note ?? '');
  const [favorite, setFavorite] = useState(contact.favorite ?? false);
  /** The empty text: as the contact publishes it. */
  const [chosenPhoto, setChosenPhoto] = useState<string>();
  // Set by the photo picker while it works. Saving waits for that, as the form would otherwise be
  // stored without the photo that is on its way.
  const [isPicking, setPicking] = useState(false);
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  const card = useRef<View>(null);
  // Three cases: with own photo B and published photo A, undefined (untouched) gives B, '' gives
  // A, and a newly picked C gives C. That is why undefined and '' must not be merged into one test
  // for emptiness.
  const photo = chosenPhoto === undefined ? contact.photo : chosenPhoto || contact.profilePhoto;

  // Trimmed once for the phone check, the comparison and saving, so ' a ' is no change from 'a'
  // and stray spaces are never stored. The fields themselves keep the text as typed.
  const edited = { name: name.trim(), phone: phone.trim(), birthday, note: note.trim(), favorite };
  // The photo is tracked apart from the other fields, and any choice counts as a change, even the
  // empty text.
  const isChanged = chosenPhoto !== undefined || Object.keys(changesOf(opened, edited)).length > 0;
  const askAndClose = useAskingClose(isChanged, onClose);
  // Both checks throw before onSave is reached, so a refused value stores nothing, not even the
  // valid fields beside it. The messages are thrown untranslated and go through t where the error
  // is shown.
  const save = () =>
    void run(async () => {
      if (!validContactPhone(edited.phone)) throw new Error('Проверьте телефон: используйте цифры, +, скобки и дефис.');
      if (!validBirthday(birthday)) {
        throw new Error('Укажите существующую дату рождения, не позднее сегодняшней.');
      }
      // An untouched photo adds no key at all, because spreading false adds nothing. The empty
      // text is passed on, since it asks for the own photo to be dropped. onClose comes after the
      // await, so a rejected save leaves the window open.
      await onSave({ ...changesOf(opened, edited), ...(chosenPhoto !== undefined && { photo: chosenPhoto }) });
      onClose();
    }, setError);
  const viewport = useComposerViewport();
  // The cancel button, the backdrop and the window's own close request all come through here.
  // While a save runs they are ignored, so the window is still there to show a failure, and a
  // close can't overlap with the one that ends the save.
  const close = () => {
    if (!isBusy) askAndClose();
  };
  // An emptied name field falls back to the contact's name for the avatar, but it disables the
  // save button, which is the only check against a blank name. The link that removes the photo
  // appears only while the shown picture differs from the published one; once they are equal there
  // is nothing of the user's own to remove.
  return (
    <SequencedModal
      transparent
      animationType="fade"
      onRequestClose={close}
      onShow={() => {
        viewport.reveal();
        // Has to wait for onShow, as the ref is empty until the card is mounted.
        focusInto(card.current);
      }}
    >
      <SectionTypography enabled>
        <View
          ref={viewport.ref}
          aria-modal
          onLayout={viewport.onLayout}
          collapsable={false}
          style={[styles.window, viewport.style]}
        >
          <MenuBackdrop onDismiss={close} disabled color="#102b4480" />
          <View ref={card} style={looks.card}>
            <ServiceScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.content}>
              <SectionText accessibilityRole="header" style={g.heading}>
                {t('Ваш близкий')}
              </SectionText>
              <Avatar
                name={name || contact.name}
                photo={photo}
                profilePhoto={contact.profilePhoto}
                size={uiSize(100)}
                peer={contact.publicKey}
                onPhotoChange={setChosenPhoto}
              />
              <View style={styles.links}>
                <PhotoPicker link disabled={isBusy} onBusy={setPicking} onError={setError} onPhoto={setChosenPhoto} />
                {!!photo && photo !== contact.profilePhoto && (
                  <Pressable
                    accessibilityRole="button"
                    disabled={isPicking || isBusy}
                    onPress={() => setChosenPhoto('')}
                    style={styles.link}
                  >
                    <SectionText style={looks.linkText}>{t('Убрать фото')}</SectionText>
                  </Pressable>
                )}
              </View>
              <Field title={t('Как подписать')}>
                <SectionTextInput
                  accessibilityLabel={t('Имя контакта')}
                  value={name}
                  maxLength={40}
                  onChangeText={setName}
                  style={[g.input, styles.input]}
                />
              </Field>
              <Field title={t('Телефон')}>
                <SectionTextInput
                  accessibilityLabel={t('Телефон контакта')}
                  keyboardType="phone-pad"
                  placeholder="+7 …"
                  placeholderTextColor={colors.muted}
                  value={phone}
                  maxLength={40}
                  onChangeText={setPhone}
                  style={[g.input, styles.input]}
                />
              </Field>
              <Field title={t('День рождения')}>
                <ContactBirthdayInput value={birthday} onChange={setBirthday} />
              </Field>
              {birthday !== '' && (
                <Button compact secondary onPress={() => setBirthday('')}>
                  {t('Убрать дату рождения')}
                </Button>
              )}
              <Field title={t('Несколько тёплых слов')}>
                <SectionTextInput
                  accessibilityLabel={t('Подпись контакта')}
                  placeholder={t('Например, рядом, даже когда далеко')}
                  placeholderTextColor={colors.muted}
                  value={note}
                  maxLength={80}
                  onChangeText={setNote}
                  style={[g.input, styles.input]}
                />
              </Field>
              <Button secondary onPress={() => setFavorite(!favorite)}>
                {t(favorite ? '★ В избранных · убрать' : '☆ Добавить в избранные')}
              </Button>
              <SectionText style={g.small}>
                {t('Имя, фото, телефон, день рождения и подпись видны только вам. Собеседнику они не отправляются.')}
              </SectionText>
              {error !== '' && (
                <TransientNotice accessibilityRole="alert" style={g.error}>
                  {t(error)}
                </TransientNotice>
              )}
              <Button disabled={isBusy || isPicking || !name.trim()} onPress={save}>
                {t(isBusy ? 'Сохраняем…' : 'Сохранить контакт')}
              </Button>
              <Button secondary disabled={isBusy} onPress={close}>
                {t('Отмена')}
              </Button>
            </ServiceScrollView>
          </View>
        </View>
      </SectionTypography>
    </SequencedModal>
  );
}

/**
 * The keys go into ContactChanges as they are, so they must carry the names used there. Each one
 * is present, with '' or false for a value that isn't set.
 */
type Edited = { name: string; phone: string; birthday: string; note: string; favorite: boolean };

/** Only what the user has changed: all else may be newer by now. */
function changesOf(opened: Contact, edited: Edited): ContactChanges {
  // The defaults make a missing value equal to an empty field. A value that was there and is now
  // cleared still counts: phone '1' emptied gives { phone: '' }, not an omission.
  const { name, phone = '', birthday = '', note = '', favorite = false } = opened;
  const before: Edited = { name, phone, birthday, note, favorite };
  // Strict comparison is enough for strings and booleans. A field holding an object or array would
  // be compared by identity and could seem changed when its content is the same.
  const isNew = (member: string) => edited[member as keyof Edited] !== before[member as keyof Edited];
  // With name 'a' and phone '1' before, and 'a' and '2' now, only { phone: '2' } is left. With
  // nothing changed the result is {}, and its zero keys are what lets the window close without
  // asking.
  return Object.fromEntries(Object.entries(edited).filter(([member]) => isNew(member)));
}

/**
 * The title is plain text that isn't tied to the input, which is why the inputs carry an
 * accessibilityLabel of their own. It has to be passed in translated.
 */
function Field({ title, children }: { title: string; children: ReactNode }) {
  return (
    <View style={styles.field}>
      <SectionText style={g.label}>{title}</SectionText>
      {children}
    </View>
  );
}

/**
 * The height limit keeps the card inside the window, and the form scrolls within it. Clipping
 * keeps the scrolled content inside the rounded corners.
 */
const looks = themedStyles(() => ({
  card: {
    width: '100%',
    maxWidth: uiSize(430),
    maxHeight: '94%',
    borderRadius: uiSize(28),
    overflow: 'hidden',
    backgroundColor: colors.surface,
  },
  linkText: { fontSize: uiSize(15), textDecorationLine: 'underline', color: colors.blue },
}));

/**
 * The links may wrap, so the one for removing the photo moves to a second line when both don't fit
 * side by side.
 */
const styles = StyleSheet.create({
  window: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: uiSize(12) },
  content: { gap: uiSize(14), padding: uiSize(20) },
  links: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', columnGap: uiSize(20) },
  link: { justifyContent: 'center', minHeight: uiSize(44) },
  field: { gap: uiSize(6) },
  input: { fontSize: uiSize(15.5) },
});
