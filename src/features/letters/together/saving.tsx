/*
 * Lets people take a medium out of its letter, with a button below it and a note when that fails.
 * A press runs as a task that picks the way out by the medium's kind, and the button is locked
 * until the task is done. The badge, the button and the task are separate layers, so the look can
 * be used without the action.
 */
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { language, t } from '@/core/i18n/language';
import { secondMeanings } from '@/core/i18n/second-meanings.words';
import { saveCopy, shareCopy } from '@/screens/media/resource/external-copy';
import { useTask } from '@/ui/kit/hooks/use-task';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeContentTheme } from '../look/content-paper';
import { PaperNote } from './paper-note';

/** Sounds go where the user's own files lie, everything else to another app. */
function takeOut({ uri, name, mime, kind }: OpenMedium): Promise<void> {
  if (kind === 'audio') return saveCopy(uri, name, mime);
  return shareCopy(uri, name, { mimeType: mime, dialogTitle: secondMeanings.share[language()] });
}

/** Takes a medium out of its letter, one time after the other. */
export function SaveMedium({ item, disabled = false }: { item: OpenMedium; disabled?: boolean }) {
  const { isBusy, run } = useTask();
  const [hasFailed, setFailed] = useState(false);
  // A failure with a text shows the note; an empty one takes away the note of an earlier attempt.
  const save = () =>
    run(
      () => takeOut(item),
      failure => setFailed(failure !== ''),
    );
  return (
    <View>
      <EnvelopeSaveButton onPress={() => void save()} disabled={isBusy || disabled} />
      {hasFailed && <PaperNote alert>{t('Не удалось сохранить файл. Повторите попытку.')}</PaperNote>}
    </View>
  );
}

/**
 * Only the look: it can't be pressed by itself and has no state.
 */
export function EnvelopeSaveBadge() {
  const { edge, muted } = useEnvelopeContentTheme();
  return (
    <View style={[styles.badge, { borderColor: edge }]}>
      <SectionText matchIos style={[styles.label, { color: muted }]}>
        {t('Сохранить')}
      </SectionText>
    </View>
  );
}

type EnvelopeSaveButtonProps = { onPress: () => void; disabled?: boolean };

/** Stands below a medium of a letter. */
export function EnvelopeSaveButton({ onPress, disabled = false }: EnvelopeSaveButtonProps) {
  // The badge is about 28 high (a line of 18, twice 4 of padding, twice 1 of border), so the
  // button around it widens the touch area to at least 44 by 44.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Сохранить')}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, (pressed || disabled) && styles.faded]}
    >
      <EnvelopeSaveBadge />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { minWidth: 44, minHeight: 44, alignSelf: 'flex-end', justifyContent: 'center' },
  badge: { paddingHorizontal: 10, paddingVertical: 4, borderRadius: 8, borderWidth: 1 },
  label: { fontSize: 13, lineHeight: 18 },
  faded: { opacity: 0.5 },
});
