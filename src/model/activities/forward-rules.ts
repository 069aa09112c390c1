import type { AnyMessage } from '../messages/message-records';
import { parseExperiment } from './experiment/packet';
import { parseTogetherSharedCard } from './shared-cards/card-text';

export const FORWARD_REFUSAL = 'Сообщения «Сговорились» нельзя пересылать.';

type TextMessage = Pick<AnyMessage, 'id' | 'text' | 'replyTo'>;
/** All messages of the chat, each with the key of its author. */
export type ForwardContext = readonly { message: TextMessage; author: string }[];

/** What belongs to a surprise stays among those who plan it. A step whose beginning isn't known could belong to one. */
function isSurpriseForwardBlocked({ text, replyTo }: TextMessage, context: ForwardContext = []): boolean {
  const packet = parseExperiment(text);
  if (!packet) return parseTogetherSharedCard(text)?.tool === 'surprise';
  if (packet.kind === 'start') return packet.tool === 'surprise';
  const { id, author } = packet.root;
  const root = context.find(each => each.message.id === id && each.author === author)?.message;
  const quoted = replyTo?.id === id && replyTo.author === author ? replyTo : undefined;
  const start = parseExperiment((root ?? quoted)?.text ?? '');
  return start?.kind !== 'start' || start.tool === 'surprise';
}

export function canForwardMessages(messages: readonly TextMessage[], context: ForwardContext = []): boolean {
  return messages.length > 0 && !messages.some(message => isSurpriseForwardBlocked(message, context));
}
