/*
 * Lets the user edit and save the own name. The typed text lives here, while the saved name comes
 * in as a prop; comparing the two decides whether there is anything to save. A success message and
 * an error message follow from the outcome of the last attempt.
 */
import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useTask } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { useBegunWork } from '@/ui/kit/windows/begun-work';

type OwnNameProps = {
  /**
   * The name as it is stored now.
   */
  name: string;
  /** Fails with a text for the user. */
  onSave: (name: string) => Promise<void>;
};

/** The own name, as everybody sees it. */
export function OwnName({ name, onSave }: OwnNameProps) {
  // During a call the name can still be typed but not saved.
  const isCalling = useCallBusy();
  const [typed, setTyped] = useState(name);
  const [isSaved, setSaved] = useState(false);
  const [error, setError] = useState('');
  const { isBusy, run } = useTask();
  // A new name from outside replaces what is in the field, including text that wasn't saved.
  useEffect(() => setTyped(name), [name]);
  // Spaces at the ends don't count: with the name 'Ann', typing 'Ann ' gives 'Ann' again, so the
  // button stays disabled.
  const wanted = typed.trim();
  // An emptied field counts as begun too, although an empty name can't be saved.
  useBegunWork(wanted !== name);
  const save = () => {
    // Without this, a failed second attempt would show its error beside the success message of the
    // first.
    setSaved(false);
    void run(async () => {
      // The trimmed text is saved, not the typed one. If this fails, the success message is never
      // set.
      await onSave(wanted);
      setSaved(true);
    }, setError);
  };
  return (
    <View style={g.card}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Ваше имя')}
      </SectionText>
      <SectionText style={g.small}>{t('Как вы будете видны у других пользователей')}</SectionText>
      <SectionTextInput
        accessibilityLabel={t('Ваше имя')}
        autoCapitalize="words"
        editable={!isBusy}
        maxLength={40}
        value={typed}
        onChangeText={text => {
          setTyped(text);
          // The message spoke of the earlier text, so it goes with the first change.
          setSaved(false);
        }}
        style={g.input}
      />
      <Button compact disabled={isBusy || isCalling || wanted === '' || wanted === name} onPress={save}>
        {t(isBusy ? 'Сохраняем…' : 'Сохранить имя')}
      </Button>
      {isSaved && (
        <SectionText accessibilityLiveRegion="polite" style={g.good}>
          {t('Имя сохранено.')}
        </SectionText>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={g.error}>
          {t(error)}
        </TransientNotice>
      )}
    </View>
  );
}
