import { useEffect, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { canForwardMessages, FORWARD_REFUSAL } from '@/model/activities/forward-rules';
import type { AnyMessage } from '@/model/messages/message-records';
import {
  continueForwardRun,
  type ForwardRun,
  type ForwardSource,
  startForwardRun,
} from '@/screens/actions/forward/forward-run';
import { chatOfTarget, type ForwardTarget } from '@/screens/actions/forward/forward-targets';
import { canRelayFiles, FILE_RELAY_LIMIT_NOTICE } from '@/screens/actions/share/relay-limit';
import { useMessengerSource } from '@/screens/shell/messenger-context';

/** What is being forwarded, with the run once it has begun. `source`: what has its media in place of this chat. */
type Forwarding = { messages: readonly AnyMessage[]; source?: ForwardSource; run?: ForwardRun };

type ForwardingOptions = {
  chat: OpenChat | undefined;
  /** As they are shown. */
  messages: readonly AnyMessage[];
  /** Whether a message hasn't been deleted since it was chosen. */
  isThere: (message: AnyMessage) => boolean;
  /** Says something in passing, translated. It stays the same function. */
  say: (text: string) => void;
};

/** What the user forwards from an open chat. */
export function useForwarding({ chat, messages, isThere, say }: ForwardingOptions) {
  const [chosen, choose] = useState<Forwarding>();
  const messenger = useMessengerSource();
  const forwarding = chosen && withoutGone(chosen, isThere);
  const hasNothingLeft = chosen !== undefined && !forwarding;
  useEffect(() => {
    if (!hasNothingLeft) return;
    choose(undefined);
    say(t('Сообщение удалено.'));
  }, [hasNothingLeft, say]);
  const canForward = (given: readonly AnyMessage[]) =>
    canForwardMessages(
      given,
      messages.map(message => ({ message, author: chat?.authorOf(message) ?? '' })),
    );
  return {
    forwarding,
    canForward,
    /** Why these can't be forwarded together, in Russian; the empty text when they can. */
    forwardRefusal(given: readonly AnyMessage[]) {
      if (given.length && !canForward(given)) return FORWARD_REFUSAL;
      return canRelayFiles(given) ? '' : FILE_RELAY_LIMIT_NOTICE;
    },
    /** From now on this is forwarded, or nothing. */
    choose,
    /** After a failure it goes on where it stopped. Once the other chat has all of it, its window only shows how that leaves. */
    async send(recipient: ForwardTarget) {
      const target = chatOfTarget(recipient, messenger.current().hub);
      const media = forwarding?.source ?? chat;
      if (!forwarding || !media || !target) {
        throw new Error('Переписка ещё подключается. Попробуйте снова.');
      }
      const { run = startForwardRun(target, forwarding.messages) } = forwarding;
      try {
        await continueForwardRun(run, media, isThere, next => choose({ ...forwarding, source: media, run: next }));
      } catch (reason) {
        const detail = t(failureText(reason, 'Проверьте соединение.'));
        throw new Error(
          t('Пересылка не завершена. Повторите отправку: уже сохранённые сообщения не продублируются. ') + detail,
        );
      }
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
