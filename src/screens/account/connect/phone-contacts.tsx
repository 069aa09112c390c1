/*
 * Offers two ways to invite: looking up a number from the address book, or sharing a link to the
 * app. Picking a contact leads to a lookup at once if it has one number, and to a list of buttons
 * if it has several. Both ways run through one shared task, so the tiles and number buttons are
 * disabled together while it works. Results and errors are kept apart, and errors thrown inside a
 * task reach the notice line through say.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { codeList } from '@/account/invitations/code-list';
import { type ContactCodeItem, readPhoneContact } from '@/account/invitations/contact-code';
import { language, t } from '@/core/i18n/language';
import { nativeStaticInvitationMessage, nativeStaticInvitationUrl } from '@/net/api/records/install-invitations';
import { askForAddressBook, hasAddressBook } from '@/platform/address-book';
import { deviceLocale } from '@/platform/locale';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { contactEntryStyles as entry, useContactEntryTheme } from '../look/entry-look';
import { InvitationButton } from '../look/invitation-button';
import { pickNativeContact, shareInvitation } from '../look/invitation-texts';
import { NoticeLine } from '../look/notices';

type NativeInvitationDeliveryProps = {
  /** Somebody of the address book has an account, and is connected from now on. */
  onAdded: (contact: ContactCodeItem) => Promise<void>;
};

/** Invites somebody by the phone's address book or by a link to the app. */
export function NativeInvitationDelivery({ onAdded }: NativeInvitationDeliveryProps) {
  useContactEntryTheme();
  // Numbers to choose from; an empty list hides the choice.
  const [numbers, setNumbers] = useState<readonly string[]>([]);
  const [result, setResult] = useState('');
  const [error, say] = useNotice();
  const { isBusy, run: runTask } = useTask();
  // Clears the last result first, so an old success doesn't stand beside a new error.
  const run = (task: () => Promise<void>) => {
    setResult('');
    return runTask(task, say);
  };

  // The numbers are cleared only after the answer has been read, so a failed request leaves them
  // on screen for another try. onAdded is awaited before the success text is set: if it fails, the
  // error appears and success isn't claimed. A reply without a contact isn't an error and gets its
  // own text.
  const lookUp = async (number: string) => {
    const client = await codeList.client();
    const contact = readPhoneContact(await client.addNativePhoneContact(number, deviceRegion()));
    setNumbers([]);
    if (contact) await onAdded(contact);
    setResult(contact ? 'Пользователь добавлен в контакты.' : 'По этому номеру никого не нашли. Пригласите по ссылке.');
  };
  const pick = async () => {
    // The message is thrown in the source language, as with the other errors here; the result
    // texts are likewise kept untranslated until they are drawn.
    if (!(await askForAddressBook())) throw new Error('Разрешите доступ к контактам в настройках устройства.');
    const contact = await pickNativeContact();
    // Nothing was picked, so the task ends without a message.
    if (!contact) return;
    // Trimming comes before the Set, so numbers that differ only in outer spaces count as one: " 8
    // 999 1", "" and "8 999 1" become ["8 999 1"]. It also keeps the numbers unique, as the
    // buttons use them as keys.
    const phones = [...new Set(contact.phones.map(phone => phone.trim()).filter(Boolean))];
    const [first] = phones;
    if (!first) throw new Error('У этого контакта нет номера телефона. Выберите другого.');
    // Calls lookUp directly, since pick already runs inside the task.
    if (phones.length === 1) await lookUp(first);
    else setNumbers(phones);
  };
  const sendLink = async () => {
    // Carries the text out of the task. If the task fails before filling it, it stays empty and
    // the share sheet isn't opened.
    let message = '';
    await run(async () => {
      const settings = await (await codeList.client()).getNativeInvitations();
      // The address for the current language is checked before the message is built, so a missing
      // one is reported instead of shared.
      if (!nativeStaticInvitationUrl(settings, language())) throw new Error('Ссылка на приложение пока не настроена.');
      message = nativeStaticInvitationMessage(settings, language());
    });
    // No part of the task: the sheet may stay open for long.
    if (message) await shareInvitation(message).catch(() => say('Не удалось открыть меню отправки.'));
  };

  return (
    <View style={styles.column}>
      <View style={styles.tiles}>
        {hasAddressBook && <Tile icon="phone" label={t('Контакты')} disabled={isBusy} onPress={() => void run(pick)} />}
        <Tile icon="link" label={t('Ссылка')} disabled={isBusy} onPress={() => void sendLink()} />
      </View>
      {numbers.length > 0 && (
        <>
          <SectionText matchIos style={entry.small}>
            {t('Выберите номер телефона')}
          </SectionText>
          {numbers.map(number => (
            <InvitationButton
              key={number}
              warm
              secondary
              disabled={isBusy}
              onPress={() => void run(() => lookUp(number))}
            >
              {number}
            </InvitationButton>
          ))}
        </>
      )}
      {result !== '' && (
        <SectionText matchIos accessibilityLiveRegion="polite" style={g.body}>
          {t(result)}
        </SectionText>
      )}
      <NoticeLine notice={error} />
    </View>
  );
}

/** The country that the phone is set to, as in "ru-RU": it says how a number without a country code is meant. */
export function deviceRegion(locale: string | null = deviceLocale()): string | undefined {
  // Underscores become hyphens, then the first part of exactly two letters after a hyphen is
  // taken. "ru_RU" becomes "ru-RU" and gives "RU". In "sr-Latn-RS", "-La" is followed by another
  // letter and doesn't match, so "RS" is found. "en" and null give undefined.
  return /-([a-z]{2})(?=-|$)/i.exec(locale?.replace(/_/g, '-') ?? '')?.[1]?.toUpperCase();
}

type TileProps = { icon: IconName; label: string; disabled: boolean; onPress: () => void };

/**
 * Disabling blocks the press and also fades the tile; the pressed colour applies only while a
 * finger is down.
 */
function Tile({ icon, label, disabled, onPress }: TileProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [looks.tile, pressed && looks.pressed, disabled && styles.faded]}
    >
      <Icon name={icon} size={26} color={colors.blue} />
      <SectionText matchIos style={looks.label}>
        {label}
      </SectionText>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  tile: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: uiSize(7),
    minHeight: uiSize(62),
    paddingVertical: uiSize(6),
    borderWidth: 1,
    borderRadius: uiSize(18),
    borderColor: colors.line,
    backgroundColor: colors.surface,
  },
  pressed: { backgroundColor: colors.blueLight },
  label: { fontSize: uiSize(15), lineHeight: uiSize(20), fontWeight: '600', color: colors.blue },
}));

const styles = StyleSheet.create({
  column: { gap: uiSize(10) },
  tiles: { flexDirection: 'row', gap: uiSize(12) },
  faded: { opacity: 0.5 },
});
