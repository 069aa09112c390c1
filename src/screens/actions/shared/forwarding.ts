import { useEffect, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { canForwardMessages, FORWARD_REFUSAL } from '@/model/activities/forward-rules';
import type { AnyMessage } from '@/model/messages/message-records';
import { useCleanCopyForward } from '@/screens/actions/forward/clean-copy-forward';
import {
  continueForwardRun,
  type ForwardRun,
  type ForwardSource,
  startForwardRun,
} from '@/screens/actions/forward/forward-run';
import { chatOfTarget, type ForwardTarget } from '@/screens/actions/forward/forward-targets';
import { canRelayFiles, FILE_RELAY_LIMIT_NOTICE } from '@/screens/actions/share/relay-limit';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { MessageWork } from './message-work';

/** What is being forwarded, with the run once it has begun. `source`: what has its media in place of this chat. */
type Forwarding = { messages: readonly AnyMessage[]; source?: ForwardSource; run?: ForwardRun };

/** What the user forwards from an open chat: its messages, or a copy of a photo on which something is covered. */
export function useForwarding<Message extends AnyMessage>(
  work: MessageWork<Message>,
  { isReady, onSent }: { isReady: boolean; onSent: () => void },
) {
  const { chat, isThere, currentOf, say } = work;
  const [chosen, choose] = useState<Forwarding>();
  const messenger = useMessengerSource();
  const current = chosen && withoutGone(chosen, isThere);
  const hasNothingLeft = chosen !== undefined && !current;
  useEffect(() => {
    if (!hasNothingLeft) return;
    choose(undefined);
    say(t('Сообщение удалено.'));
  }, [hasNothingLeft, say]);

  const cleanCopy = useCleanCopyForward({
    source: isReady ? chat : undefined,
    isCurrent(message) {
      const current = currentOf(message);
      return !!current && !current.deleted && current.attachment?.digest === message.attachment?.digest;
    },
    onReady: (message, source) => choose({ messages: [message], source }),
    onError(message) {
      const isComing = currentOf(message)?.mediaDownload === 'pending';
      say(t(isComing ? 'Файл ещё загружается.' : 'Не удалось подготовить чистую копию.'));
    },
  });

  const canForward = (given: readonly AnyMessage[]) =>
    canForwardMessages(
      given,
      work.messages.map(message => ({ message, author: chat?.authorOf(message) ?? '' })),
    );
  /** Why these can't be forwarded together, in Russian; the empty text when they can. */
  const refusal = (given: readonly AnyMessage[]) => {
    if (given.length && !canForward(given)) return FORWARD_REFUSAL;
    return canRelayFiles(given) ? '' : FILE_RELAY_LIMIT_NOTICE;
  };

  return {
    /** Undefined while nothing is forwarded. */
    current,
    cleanCopy,
    canForward,
    refusal,
    beginForward: useSteadyHandler((messages: readonly AnyMessage[]) => {
      if (!messages.length) return;
      const reason = refusal(messages);
      if (reason) return work.fail(reason);
      work.clear();
      choose({ messages });
    }),
    beginCleanCopy: useSteadyHandler((message: Message) => {
      if (work.isBusy) return;
      work.clear();
      cleanCopy.open(message);
    }),
    /** After a failure it goes on where it stopped. Once the other chat has all of it, its window only shows how that leaves. */
    sendForward: (recipient: ForwardTarget) =>
      work.run(async () => {
        const target = chatOfTarget(recipient, messenger.current().hub);
        const media = current?.source ?? chat;
        if (!current || !media || !target) {
          throw new Error('Переписка ещё подключается. Попробуйте снова.');
        }
        const { run = startForwardRun(target, current.messages) } = current;
        try {
          await continueForwardRun(run, media, isThere, next => choose({ ...current, source: media, run: next }));
        } catch (reason) {
          const detail = t(failureText(reason, 'Проверьте соединение.'));
          throw new Error(
            t('Пересылка не завершена. Повторите отправку: уже сохранённые сообщения не продублируются. ') + detail,
          );
        }
        onSent();
      }, 'Проверьте соединение.'),
    /** The other chat has sent all of it. */
    finish(recipient: ForwardTarget) {
      choose(undefined);
      say(t('Переслано: ') + recipient.name);
    },
    end() {
      cleanCopy.reset();
      choose(undefined);
    },
  };
}

function withoutGone(chosen: Forwarding, isThere: (message: AnyMessage) => boolean): Forwarding | undefined {
  const { run } = chosen;
  // Of what the other chat has already, people see how it goes on.
  if (run?.copies.length) return chosen;
  const messages = chosen.messages.filter(isThere);
  return messages.length ? { ...chosen, messages } : undefined;
}
