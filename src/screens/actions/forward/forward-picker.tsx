import { useState } from 'react';
import { StyleSheet } from 'react-native';
import { locale, t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Contact } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import type { MessageActions } from '@/screens/actions/personal/message-actions';
import { PersonList, PersonRow, personListStyles } from '@/screens/actions/shared/person-row';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { Button } from '@/ui/kit/pages/button';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { colors } from '@/ui/theme/themed-styles';
import { ForwardSendProgress } from './forward-progress';

type ForwardPickerProps = { actions: MessageActions; contact: Contact };

/** To whom messages of the chat with `contact` are forwarded, and then how that goes. */
export function ForwardPicker({ actions, contact }: ForwardPickerProps) {
  useLanguage();
  const { forwarding, busy, error, close, sendForward } = actions;
  const [recipient, setRecipient] = useState<Contact>();
  if (!forwarding) return null;
  const { messages, run } = forwarding;
  return (
    <NativeSheet title={t('Переслать')} busy={busy} onClose={close}>
      {run ? (
        <ForwardSendProgress run={run} isFailed={error !== ''} recipient={recipient?.name ?? ''} />
      ) : (
        <>
          <SectionText style={[styles.text, { color: colors.text }]}>
            {`${t('Сообщений: ')}${messages.length}${t('. Выберите получателя.')}`}
          </SectionText>
          <Recipients without={contact.publicKey} chosen={recipient} isBusy={busy} onChoose={setRecipient} />
        </>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.text, { color: colors.red }]}>
          {error}
        </TransientNotice>
      )}
      <Button disabled={busy || !recipient} onPress={() => recipient && void sendForward(recipient)}>
        {t('Отправить выбранному')}
      </Button>
      <Button secondary disabled={busy} onPress={close}>
        {t('Отмена')}
      </Button>
    </NativeSheet>
  );
}

type RecipientsProps = {
  /** The chat that the messages are in. */
  without: string;
  chosen: Contact | undefined;
  isBusy: boolean;
  onChoose: (contact: Contact) => void;
};

function Recipients({ without, chosen, isBusy, onChoose }: RecipientsProps) {
  useLanguage();
  const { value: contacts = [] } = useContacts();
  const [query, setQuery] = useState('');
  const lower = (text: string) => text.toLocaleLowerCase(locale());
  const shown = contacts
    .filter(
      ({ publicKey, service, name }) => publicKey !== without && !service && lower(name).includes(lower(query.trim())),
    )
    .sort((one, other) => one.name.localeCompare(other.name, locale()));
  return (
    <>
      <SectionTextInput
        accessibilityLabel={t('Найти получателя')}
        placeholder={t('Имя контакта')}
        placeholderTextColor={colors.muted}
        value={query}
        editable={!isBusy}
        onChangeText={setQuery}
        style={personListStyles.search}
      />
      <PersonList>
        {shown.map(contact => (
          <PersonRow
            key={contact.publicKey}
            label={`${t('Переслать: ')}${contact.name}`}
            name={contact.name}
            photo={contact.photo}
            isChosen={contact.publicKey === chosen?.publicKey}
            disabled={isBusy}
            onPress={() => onChoose(contact)}
          />
        ))}
        {!shown.length && (
          <SectionText style={[styles.text, { color: colors.muted }]}>{t('Контакты не найдены')}</SectionText>
        )}
      </PersonList>
    </>
  );
}

const styles = StyleSheet.create({
  text: { fontSize: uiSize(14), lineHeight: uiSize(19) },
});
