/*
 * Draws the sheet for one sending: a line for each of the first items, the choice of a chat, and
 * the buttons to send or cancel. The chosen target goes to `onSend`, and the buttons are off while
 * that runs; closing and cancelling both end in `onClose`. The sheet stores and removes nothing
 * itself, so its owner has to take it off the screen after either.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { classifyPicked } from '@/chat/media/prepare/picked-file';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { Recipients } from '@/screens/actions/forward/forward-picker';
import { type ForwardTarget, useChosenTarget, useForwardTargets } from '@/screens/actions/forward/forward-targets';
import { LocalPicture } from '@/screens/media/resource/local-picture';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { Icon } from '@/ui/kit/icons/icon';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { colors } from '@/ui/theme/themed-styles';
import type { Sending, SendingItem } from './noted-sendings';

/** So many are shown; of the others there is the number. */
const MOST_SHOWN = 4;

/**
 * `onSend` has to reject when saving fails: that brings up the notice, and the user can try again.
 * In `SendingRuntime`, `onClose` discards the sending, so it does more than hide the sheet.
 */
type ShareSheetProps = { share: Sending; onSend: (target: ForwardTarget) => Promise<void>; onClose: () => void };

/** Shows what another app wants to be sent, and asks to whom. */
export function ShareSheet({ share, onSend, onClose }: ShareSheetProps) {
  const { isBusy, run } = useTask();
  // Only whether this is empty counts: the notice has its own fixed text, whatever the error said.
  const [failure, setFailure] = useState('');
  // Of 6 items, 4 get a line and the rest become the number 2; with 4 or fewer there is no number.
  const { items } = share;
  const targets = useForwardTargets();
  // While there is no recipient the button is off, and its handler checks once more before it
  // calls `onSend`.
  const [recipient, setRecipient] = useChosenTarget(targets);
  return (
    <NativeSheet title={t('Отправить в чат')} busy={isBusy} onClose={onClose}>
      {items.slice(0, MOST_SHOWN).map(item => (
        <ItemLine key={item.id} item={item} />
      ))}
      {items.length > MOST_SHOWN && (
        <SectionText style={g.small}>{t('И ещё: {0}', [items.length - MOST_SHOWN])}</SectionText>
      )}
      <Recipients
        targets={targets}
        chosen={recipient}
        isBusy={isBusy}
        onChoose={setRecipient}
        label={t('Отправить: ')}
      />
      {failure !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t('Не удалось сохранить. Освободите место и повторите.')}
        </TransientNotice>
      )}
      <Button
        disabled={isBusy || !recipient}
        onPress={() => recipient && void run(() => onSend(recipient), setFailure)}
      >
        {t('Отправить выбранному')}
      </Button>
      <Button secondary disabled={isBusy} onPress={onClose}>
        {t('Отмена')}
      </Button>
    </NativeSheet>
  );
}

function ItemLine({ item: { text, file } }: { item: SendingItem }) {
  if (!file) {
    return (
      <SectionText numberOfLines={3} style={[styles.text, { color: colors.text }]}>
        {text}
      </SectionText>
    );
  }
  // Only the name and the MIME type decide. An image is drawn from its URI, a video gets its icon,
  // and anything else the one for files.
  const { kind } = classifyPicked(file.name, file.mime);
  return (
    <View style={styles.row}>
      <View style={[styles.preview, { backgroundColor: colors.background }]}>
        {kind === 'image' ? (
          <LocalPicture uri={file.uri} />
        ) : (
          <Icon name={kind === 'video' ? 'video' : 'file'} size={24} color={colors.blue} />
        )}
      </View>
      <View style={styles.about}>
        <SectionText numberOfLines={1} style={[styles.text, { color: colors.ink }]}>
          {file.name}
        </SectionText>
        <SectionText style={g.small}>{fileSize(file.size)}</SectionText>
      </View>
    </View>
  );
}

/**
 * `overflow` clips a picture to the round corners. `flex: 1` gives the name the rest of the row,
 * where it is cut to one line.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(12) },
  preview: {
    width: uiSize(56),
    height: uiSize(56),
    borderRadius: uiSize(12),
    overflow: 'hidden',
    alignItems: 'center',
    justifyContent: 'center',
  },
  about: { flex: 1 },
  text: { fontSize: uiSize(14), lineHeight: uiSize(19) },
});
