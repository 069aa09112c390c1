/*
 * Shows a row of buttons for the letter being read: open the chat, mark as favourite, send a copy
 * or a reply, and delete. Marking runs through useTask, and a notice reported through say appears
 * under the row. Deleting is left to EnvelopeActions in its bin form, which has its own state and
 * sheet and is given onHome as onRemoved.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { visibleError } from '@/core/i18n/readable-errors';
import { useContact } from '@/model/contacts/use-account';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { useEnvelopeAppearance } from '../look/appearance';
import { EnvelopeActions } from './envelope-actions';

type SupportReadActionsProps = {
  letter: SocialLetter;
  /** What the other one is called. */
  name: string;
  /** Back to all letters, also once this one is gone. */
  onHome: () => void;
  /** Fails with what went wrong. */
  onFavorite: () => Promise<void>;
  /**
   * Without it the button for a copy or a reply is left out altogether, rather than shown
   * disabled.
   */
  onCopy?: (() => void) | undefined;
  /** Something else is being done with letters. */
  actionsBusy: boolean;
};

/** What can be done with a letter that one has before one's eyes. */
export function SupportReadActions(props: SupportReadActionsProps) {
  const { letter, name, onHome, onFavorite, onCopy, actionsBusy } = props;
  // Holds the source and not the messenger itself; current() is called at the moment of the press,
  // so the press uses whichever messenger is current then.
  const messenger = useMessengerSource();
  const { run } = useTask();
  const [notice, say] = useNotice();
  const { dark, palette } = useEnvelopeAppearance(letter.mode);
  // One neutral colour for the whole row, passed to the bin as well. Only the heart departs from
  // it, turning red for a favourite.
  const color = dark ? '#d9dcdf' : '#4c545b';
  // When the peer is not found among the contacts, the chat button stays in its place but is
  // disabled and faded.
  const hasChat = useContact(letter.peer) !== undefined;
  const { favorite = false, from, openedAt } = letter;
  // One's own letter can be copied at any time, a received one answered only after it was opened.
  // For example, a letter from the other person with openedAt undefined gives false, so the button
  // is faded and disabled until openedAt is set.
  const canCopy = from === 'me' || openedAt !== undefined;
  return (
    <>
      <View testID="envelope-read-actions" style={styles.row}>
        <IconButton
          icon="chat"
          color={color}
          label={t('Открыть чат с {0}', [name])}
          disabled={!hasChat}
          onPress={() => messenger.current().open(letter.peer)}
          style={!hasChat && styles.faded}
        />
        <IconButton
          testID="support-letter-favorite"
          icon="heart"
          filled={favorite}
          color={favorite ? '#c63b44' : color}
          label={t(favorite ? 'Убрать из избранного' : 'Добавить в избранное')}
          disabled={actionsBusy}
          accessibilityState={{ selected: favorite }}
          onPress={() => void run(onFavorite, say)}
        />
        {onCopy && (
          <IconButton
            testID="support-letter-copy"
            icon={from === 'me' ? 'copy' : 'reply'}
            color={color}
            label={t(from === 'me' ? 'Отправить копию конверта' : 'Отправить ответный конверт')}
            disabled={actionsBusy || !canCopy}
            onPress={onCopy}
            style={!canCopy && styles.faded}
          />
        )}
        <EnvelopeActions isBin letter={letter} color={color} onFavorite={onFavorite} onRemoved={onHome} />
      </View>
      {notice && (
        <TransientNotice
          key={notice.id}
          matchIos
          accessibilityRole="alert"
          style={[styles.failure, { color: palette.ink }]}
        >
          {t(visibleError(notice.text))}
        </TransientNotice>
      )}
    </>
  );
}

/**
 * The buttons are spaced evenly, so the row stays balanced with three buttons as well as with
 * four.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', justifyContent: 'space-evenly' },
  faded: { opacity: 0.5 },
  failure: { fontSize: 13, lineHeight: 19, textAlign: 'center' },
});
