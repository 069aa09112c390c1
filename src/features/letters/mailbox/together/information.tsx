/*
 * Shows whether the draft is stored and what may be attached, and on the compose page offers a
 * button to add a file. The button mounts MailboxMediaSource, which hands its choice directly to
 * the mailbox. savedText is shared with the compose page, so both places word the state alike.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Mailbox } from '../../drafts/use-mailbox';
import { useEnvelopeAppearance } from '../../look/appearance';
import { SupportMailboxButton } from '../../look/mailbox-button';
import { MailboxMediaSource } from '../media-source';
import { JointText } from './joint-text';

/** Whether a draft is safe, translated. */
export const savedText = ({ saved }: Pick<Mailbox, 'saved'>): string =>
  t(saved ? 'Черновик сохранён на этом устройстве' : 'Сохраняем…');

/** What there is to know of a letter that is being written. */
export function JointInformation({ mailbox }: { mailbox: Mailbox }) {
  const { id, palette } = useEnvelopeAppearance('together');
  // Not tied to the page or to the button's lock: once open, the source stays mounted until it
  // calls onClose or this panel goes.
  const [isPicking, setPicking] = useState(false);
  // Any one of four things blocks adding a file: a draft not yet loaded, no room for more
  // attachments, a pending recording or a busy mailbox. Whether there is room is the mailbox's
  // decision; the limits in the text below are mere words and part of a translation key, so
  // changing them changes no rule.
  const { page, loaded, attachmentsFull, recordingPending } = mailbox;
  return (
    <View
      testID="together-draft-details"
      style={[styles.panel, { backgroundColor: palette.surface, borderColor: palette.line }]}
    >
      <JointText secondary accessibilityLiveRegion="polite">
        {savedText(mailbox)}
      </JointText>
      <JointText secondary>
        {t('До 10 вложений: фото, видео, файлы и голос. Вместе — до 100 МБ, голосовое — до 5 минут.')}
      </JointText>
      {page === 'compose' && (
        <SupportMailboxButton
          testID="together-add-file"
          secondary
          label={t('Добавить файл')}
          palette={palette}
          lookId={id}
          disabled={!loaded || attachmentsFull || recordingPending || mailbox.busy}
          onPress={() => setPicking(true)}
        />
      )}
      {isPicking && (
        <MailboxMediaSource
          kind="file"
          palette={palette}
          onPick={mailbox.pick}
          onReel={mailbox.attachReel}
          onClose={() => setPicking(false)}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ panel: { gap: 10, padding: 14, borderWidth: 1, borderRadius: 14 } });
