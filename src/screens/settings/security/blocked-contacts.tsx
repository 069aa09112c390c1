/*
 * Shows the blocked contacts in a window and unblocks the chosen one. The list is first read from
 * what the device has and then refreshed, and it is refreshed again whenever the server comes
 * back. Choosing only marks a contact; a separate button makes the change, stores the shortened
 * list in the state and passes it on to the running hub.
 */
import { useEffect, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import {
  type BlockedContact,
  changeBlockedContact,
  readBlockedContacts,
  refreshBlockedContacts,
} from '@/chat/personal/messenger/blocked-contacts';
import { t } from '@/core/i18n/language';
import { watchServerReturn } from '@/net/route/server-return';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { groupProps } from '@/ui/kit/controls/group-props';
import { themeChoiceSize } from '@/ui/kit/controls/service-theme-choices';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { Avatar } from '@/ui/kit/people/avatar';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CardWindow } from '@/ui/kit/windows/card-window';
import { colors } from '@/ui/theme/themed-styles';

/** A window with everybody whom the user has blocked. One at a time may write again. */
export function BlockedContacts({ onClose }: { onClose: () => void }) {
  // A source that is asked at the moment of unblocking, so the hub used is the one of that moment
  // and not of an earlier render.
  const messenger = useMessengerSource();
  const [blocked, setBlocked] = useState<readonly BlockedContact[]>([]);
  // True from the start, so that the window doesn't claim an empty list before anything was read.
  const [isReading, setReading] = useState(true);
  const [chosenKey, setChosenKey] = useState<string>();
  const [notice, say] = useNotice();
  const { isBusy: isUnblocking, run } = useTask();
  // Contacts can be chosen only after the first refresh has ended, well or badly, even if the
  // local list is already visible.
  const isBusy = isReading || isUnblocking;
  // Found anew at each render: if a refresh brings a list without the chosen contact, this becomes
  // undefined and the unblock button is disabled.
  const chosen = blocked.find(({ publicKey }) => publicKey === chosenKey);

  useEffect(() => {
    // Reading and refreshing may end after the window has closed; their results are then dropped.
    let isShown = true;
    const show = (list: readonly BlockedContact[]) => void (isShown && setBlocked(list));
    // A success clears an earlier notice. A failure keeps the list already shown, and its notice
    // also holds back the text saying that nobody is blocked. A later refresh doesn't raise
    // isReading again, so the list stays usable meanwhile.
    const refresh = () =>
      refreshBlockedContacts()
        .then(show)
        .then(() => isShown && say(''))
        .catch(() => {
          if (isShown) say('Не удалось обновить список с сервера. Проверьте подключение и откройте окно снова.');
        })
        .finally(() => isShown && setReading(false));
    // The refresh is given for both outcomes, so it runs even when the local read fails. It starts
    // only after that read, so the older local list can't overwrite the refreshed one.
    readBlockedContacts().then(show).then(refresh, refresh);
    const unwatch = watchServerReturn(refresh);
    return () => {
      isShown = false;
      unwatch();
    };
  }, [say]);

  // Whatever is thrown inside reaches the user through say.
  const unblock = ({ publicKey }: BlockedContact) =>
    void run(async () => {
      const { hub } = messenger.current();
      // Checked before anything is changed, so during a call with this contact the list stays as
      // it is.
      if (hub?.calls.isWith(publicKey)) {
        throw new Error('Сначала завершите текущий звонок.');
      }
      // The answer is taken as the whole new list, so nothing has to be removed by hand here.
      const list = await changeBlockedContact(publicKey, false);
      setBlocked(list);
      setChosenKey(undefined);
      // The hub takes bare keys. Without a hub this step is skipped, though the change itself has
      // been made.
      hub?.applyBlocklist(list.map(contact => contact.publicKey));
    }, say);
  // Used for a press outside the window and for the close button alike. Only unblocking holds the
  // window open; a refresh doesn't.
  const close = () => {
    if (!isUnblocking) onClose();
  };
  return (
    <CardWindow onClose={close} outsideLabel={t('Закрыть чёрный список')} style={styles.card}>
      <ScrollView style={styles.scroll} contentContainerStyle={styles.content}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t('Чёрный список')}
        </SectionText>
        <SectionText style={g.body}>
          {t('Здесь можно разблокировать контакт. Пропущенные за время блокировки сообщения не восстанавливаются.')}
        </SectionText>
        {isBusy && <SectionText style={g.small}>{t('Обновляем список…')}</SectionText>}
        {!isBusy && !notice && blocked.length === 0 && (
          <SectionText style={g.small}>{t('Заблокированных контактов нет.')}</SectionText>
        )}
        <View {...groupProps('radiogroup', t('Чёрный список'))}>
          {blocked.map(({ publicKey, name }) => (
            <Pressable
              key={publicKey}
              {...choiceProps('radio', publicKey === chosenKey)}
              accessibilityLabel={name}
              disabled={isBusy}
              onPress={() => setChosenKey(publicKey)}
              style={[g.row, themeChoiceSize]}
            >
              <Avatar name={name} size={uiSize(36)} />
              <SectionText style={[g.label, g.flex]}>{name}</SectionText>
              {publicKey === chosenKey && <Icon name="check" size={20} color={colors.blue} />}
            </Pressable>
          ))}
        </View>
        <Button compact secondary disabled={isBusy || !chosen} onPress={() => chosen && unblock(chosen)}>
          {t('Разблокировать')}
        </Button>
        <FailureNotice notice={notice} />
        <Button compact disabled={isUnblocking} onPress={close}>
          {t('Закрыть')}
        </Button>
      </ScrollView>
    </CardWindow>
  );
}

/**
 * With flexGrow 0 the scroll view doesn't stretch to fill spare height, so a short list gives a
 * low window.
 */
const styles = StyleSheet.create({
  card: { maxWidth: uiSize(440) },
  scroll: { flexGrow: 0 },
  content: { gap: uiSize(12), padding: uiSize(20) },
});
