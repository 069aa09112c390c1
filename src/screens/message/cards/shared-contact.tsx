/*
 * Shows the card of a person that was sent in a chat and lets the user save them after a second
 * question. `useSharedContact` holds the whole state: it compares the card with the contact list
 * and the user's own key, and returns one label together with the flags and handlers that belong
 * to it. The component draws from these alone. A stranger passes from checking to the offer, the
 * question, saving and the saved label; only then does the invitation appear, because being in the
 * list doesn't connect the two.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { saveSharedContact } from '@/model/contacts/contact-list';
import { useContacts } from '@/model/contacts/use-account';
import type { MessageOptions } from '@/model/messages/message-records';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { useHub } from '@/screens/shell/messenger-context';
import { goToConnection } from '@/ui/kit/brand/app-home';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';

type SharedCard = NonNullable<MessageOptions['sharedContact']>;

/** Another person's card, and the way to have them among the own contacts. */
export function SharedContactMessage({ card }: { card: SharedCard }) {
  const saving = useSharedContact(card);
  // One button serves both steps: the first press asks, the second saves. Its label changes along
  // with the handler.
  const press = useInnerPress(saving.isConfirming ? saving.save : saving.request);
  const cancel = useInnerPress(saving.cancel);
  const invite = useInnerPress(goToConnection);
  return (
    <View style={styles.card}>
      <SectionText style={[styles.small, { color: colors.muted }]}>{t('Контакт')}</SectionText>
      <SectionText style={[styles.name, { color: colors.ink }]}>{card.name}</SectionText>
      {saving.isConfirming && (
        <SectionText style={[styles.small, { color: colors.text }]}>
          {t('Добавить {0} в «Все контакты»?', [card.name])}
        </SectionText>
      )}
      {saving.label && (
        <Pressable
          {...press}
          accessibilityRole="button"
          disabled={saving.isDisabled}
          style={[styles.button, { backgroundColor: colors.blueLight }]}
        >
          <SectionText style={[styles.label, { color: colors.blue }]}>{t(saving.label)}</SectionText>
        </Pressable>
      )}
      {saving.isStranger && (
        <>
          <SectionText style={[styles.small, { color: colors.text }]}>
            {t('Чтобы писать друг другу, сначала соединитесь кодом приглашения.')}
          </SectionText>
          <Pressable
            {...invite}
            accessibilityRole="button"
            style={[styles.button, { backgroundColor: colors.blueLight }]}
          >
            <SectionText style={[styles.label, { color: colors.blue }]}>{t('Пригласить пользователя')}</SectionText>
          </Pressable>
        </>
      )}
      {saving.isConfirming && !saving.isDisabled && (
        <Pressable {...cancel} accessibilityRole="button" style={styles.button}>
          <SectionText style={[styles.label, { color: colors.muted }]}>{t('Отмена')}</SectionText>
        </Pressable>
      )}
      {saving.error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.small, { color: colors.red }]}>
          {t(saving.error)}
        </TransientNotice>
      )}
    </View>
  );
}

/** Somebody who is known, and the user themselves, need no button. */
function useSharedContact(card: SharedCard) {
  const contacts = useContacts();
  // Without a hub the comparison is with `undefined`, and the card counts as somebody else's.
  const isOwn = useHub(hub => hub?.publicKey === card.publicKey);
  const [isConfirming, setConfirming] = useState(false);
  const { isBusy: isSaving, run } = useTask();
  // Lives as long as this card is mounted. Drawn again later, the same person is merely known and
  // gets no label.
  const [isAdded, setAdded] = useState(false);
  const [error, setError] = useState('');
  // An unreadable list ends the check as well; otherwise the card would wait for a value that may
  // not come.
  const isChecking = !contacts.value && !contacts.isUnreadable;
  const isKnown = isOwn || !!contacts.value?.some(({ publicKey }) => publicKey === card.publicKey);

  const save = () =>
    run(async () => {
      // Another result than `'added'` leaves the mark unset, so no invitation follows. If saving
      // throws, neither this nor the next line takes effect: the question stays open and can be
      // confirmed again.
      setAdded((await saveSharedContact(card)) === 'added');
      setConfirming(false);
    }, setError);
  // The order matters: saving goes before known, so the label doesn't jump if the list already has
  // the person while the task still runs. For somebody known whom this card didn't add the result
  // is `false`, which hides the button.
  const state = isChecking
    ? 'Проверяем контакт…'
    : isSaving
      ? 'Сохраняем…'
      : isKnown
        ? isAdded && 'Сохранено в «Все контакты»'
        : isConfirming
          ? 'Да, добавить контакт'
          : 'Сохранить в «Все контакты»';
  // The question is dropped as soon as the person is known, even if they got into the list by
  // another way. The saved label is drawn as a disabled button, since `isKnown` disables it.
  return {
    label: state,
    isDisabled: isChecking || isSaving || isKnown,
    isConfirming: isConfirming && !isKnown,
    /** They are in the list now, but the two can't reach each other yet. */
    isStranger: isAdded && isKnown,
    error,
    // Only opens the question; nothing is stored before `save`.
    request: () => setConfirming(true),
    cancel: () => setConfirming(false),
    // `void` drops the promise, so the press handler returns nothing to wait for.
    save: () => void save(),
  };
}

/**
 * The card gives way in a chat narrower than its width, through `maxWidth`.
 */
const styles = StyleSheet.create({
  card: { width: chatUiSize(190), maxWidth: '100%', gap: chatUiSize(5) },
  small: { fontSize: chatUiSize(12) },
  name: { fontSize: chatUiSize(17), fontWeight: '700' },
  button: {
    minHeight: chatUiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: chatUiSize(8),
    borderRadius: chatUiSize(11),
  },
  label: { fontSize: chatUiSize(13), fontWeight: '600', textAlign: 'center' },
});
