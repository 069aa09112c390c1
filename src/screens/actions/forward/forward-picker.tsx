/*
 * Shows the sheet for forwarding messages: first a choice of recipient, then, once `current` has a
 * run, how the sending goes. The run, the busy state and the error come from the caller through
 * `actions`; the sheet adds the chosen recipient and the search text. Its button gives the
 * recipient to `sendForward`, and when nothing is left to store and no copy waits, an effect calls
 * `finish` with that recipient. `Recipients` gets its list and choice from outside, so it also
 * works without a run.
 */
import { useEffect, useState } from 'react';
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { PersonList, PersonRow, PersonSearch } from '@/screens/actions/shared/person-row';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { colors } from '@/ui/theme/themed-styles';
import { ForwardSendProgress } from './forward-progress';
import { type ForwardRun, waitingCopies } from './forward-run';
import { type ForwardTarget, useChosenTarget, useForwardTargets } from './forward-targets';

type ForwardPickerProps = {
  actions: {
    /**
     * An empty `error` means there is none. With a run it also marks the progress as failed.
     */
    work: { isBusy: boolean; error: string };
    forwarding: {
      /**
       * Without `run` the recipient is still being chosen.
       */
      current: { messages: readonly unknown[]; run?: ForwardRun } | undefined;
      sendForward: (recipient: ForwardTarget) => Promise<void>;
      finish: (recipient: ForwardTarget) => void;
    };
    close: () => void;
  };
  /** The chat that the messages are in. */
  from: Pick<ForwardTarget, 'kind' | 'id'>;
};

/** To whom messages are forwarded, and then how that goes. */
export function ForwardPicker({ actions, from }: ForwardPickerProps) {
  const { current } = actions.forwarding;
  // The hooks of the open sheet run only while something is being forwarded, and the search text
  // is gone once `current` is undefined.
  return current && <OpenPicker actions={actions} from={from} {...current} />;
}

type OpenPickerProps = ForwardPickerProps & NonNullable<ForwardPickerProps['actions']['forwarding']['current']>;

function OpenPicker({ actions, from, messages, run }: OpenPickerProps) {
  const { forwarding, close } = actions;
  const { isBusy, error } = actions.work;
  const targets = useForwardTargets(from);
  const [recipient, setRecipient] = useChosenTarget(targets);

  // Joined into a string, equal lists compare as equal, while an array would be a new one at each
  // call. Entries `a` and `b` give `a,b`, which is split again for the progress, so no entry may
  // contain a comma.
  const waiting = useChatPart(() => (run ? waitingCopies(run).join() : ''));
  // Without a run this compares undefined with 0 and is false. A run that failed with something
  // left is not stored either, so the send button stays for another try.
  const isStored = run?.left.length === 0;
  // With nothing left but `a,b` waiting, the send button is gone and the sheet stays open to show
  // the progress.
  const isDone = isStored && !waiting;
  const end = useSteadyHandler(() => recipient && forwarding.finish(recipient));
  // Done in an effect because `finish` is the caller's and may change its state, which must not
  // happen during a render.
  useEffect(() => {
    if (isDone) end();
  }, [isDone, end]);
  return (
    <NativeSheet title={t('Переслать')} busy={isBusy} onClose={close}>
      {run ? (
        <ForwardSendProgress
          run={run}
          waiting={waiting ? waiting.split(',') : []}
          isFailed={error !== ''}
          recipient={recipient?.name ?? ''}
        />
      ) : (
        <>
          <SectionText style={[styles.text, { color: colors.text }]}>
            {`${t('Сообщений: ')}${messages.length}${t('. Выберите получателя.')}`}
          </SectionText>
          <Recipients
            targets={targets}
            chosen={recipient}
            isBusy={isBusy}
            onChoose={setRecipient}
            label={t('Переслать: ')}
          />
        </>
      )}
      {error !== '' && (
        <TransientNotice accessibilityRole="alert" style={[styles.text, { color: colors.red }]}>
          {error}
        </TransientNotice>
      )}
      {!isStored && (
        <Button disabled={isBusy || !recipient} onPress={() => recipient && void forwarding.sendForward(recipient)}>
          {t('Отправить выбранному')}
        </Button>
      )}
      <Button secondary disabled={isBusy} onPress={close}>
        {t(isStored ? 'Закрыть' : 'Отмена')}
      </Button>
    </NativeSheet>
  );
}

type RecipientsProps = {
  /**
   * The `id` alone is the key of a row and decides which one is chosen, so no two targets may
   * share one, whatever their kind.
   */
  targets: readonly ForwardTarget[];
  chosen: ForwardTarget | undefined;
  isBusy: boolean;
  onChoose: (recipient: ForwardTarget) => void;
  /** Translated, and followed by the name: what choosing somebody means, read out. */
  label: string;
};

/** The chats that something can be sent to, with a search. */
export function Recipients({ targets, chosen, isBusy, onChoose, label }: RecipientsProps) {
  const [query, setQuery] = useState('');
  // A query of ` An ` becomes `an` and finds both Anna and Ivan. An empty one is part of every
  // name, so all are shown.
  const wanted = query.trim().toLowerCase();
  // Only the view is filtered: a chosen chat that the search hides stays chosen.
  const shown = targets.filter(({ name }) => name.toLowerCase().includes(wanted));
  return (
    <>
      <PersonSearch
        label={t('Найти получателя')}
        placeholder={t('Имя контакта')}
        query={query}
        disabled={isBusy}
        onChange={setQuery}
      />
      <PersonList>
        {shown.map(target => (
          <PersonRow
            key={target.id}
            label={label + target.name}
            name={target.name}
            photo={target.photo}
            isChosen={target.id === chosen?.id}
            disabled={isBusy}
            onPress={() => onChoose(target)}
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
