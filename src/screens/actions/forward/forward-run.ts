import type { OpenChat } from '@/chat/open-chat';
import { LOCATION_TEXT, locationStop, type SharedLocation } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { formatStaticPlace, isPlaceCaption } from '@/model/messages/place-text';

/** What has the media of the messages that are forwarded. */
export type ForwardSource = Pick<OpenChat, 'attachmentData' | 'voiceData'>;

/** Messages on their way from one chat to another. A new record takes its place with every step. */
export type ForwardRun = {
  /** The chat that gets them. */
  readonly target: OpenChat;
  readonly total: number;
  /** How many have left. */
  readonly completed: number;
  /** What the other chat doesn't have yet, in order. */
  readonly left: readonly ChatMessage[];
  /** The copy that the other chat has stored, and that hasn't left yet. */
  readonly pendingId?: string | undefined;
};

export function startForwardRun(target: OpenChat, messages: readonly ChatMessage[]): ForwardRun {
  return { target, total: messages.length, completed: 0, left: messages };
}

/**
 * Forwards what is left, one message after the other. After a failure it is called again with the last run that `change` got:
 * what the other chat has stored already is sent on, and never stored twice. What is no longer there by its turn is left out.
 */
export async function continueForwardRun(
  run: ForwardRun,
  source: ForwardSource,
  isThere: (message: ChatMessage) => boolean,
  change: (run: ForwardRun) => void,
): Promise<void> {
  let current = run;
  const step = (more: Partial<ForwardRun>) => {
    current = { ...current, ...more };
    change(current);
  };
  const { target } = run;
  while (current.pendingId !== undefined || current.left.length) {
    const [next, ...others] = current.left;
    if (current.pendingId === undefined && !isThere(next!)) {
      step({ left: others, total: current.total - 1 });
      continue;
    }
    if (current.pendingId !== undefined) await target.retry(current.pendingId);
    else await sendCopy(next!, source, target, pendingId => step({ pendingId, left: others }));
    requireSent(target, current.pendingId);
    step({ pendingId: undefined, completed: current.completed + 1 });
  }
}

async function sendCopy(
  message: ChatMessage,
  source: ForwardSource,
  target: OpenChat,
  saved: (id: string) => void,
): Promise<void> {
  const { text, attachment, voice, sharedContact, location } = message;
  const options = { forwarded: true };
  if (attachment) {
    const { meta, bytes } = await source.attachmentData(message);
    return target.sendAttachment(meta, bytes, options, saved);
  }
  if (voice) return target.sendVoice(await source.voiceData(message), options, saved);
  return target.sendText(location && target.summary ? lastPlace(location, text) : text, saved, {
    ...options,
    ...(sharedContact && { sharedContact }),
    ...(location && !target.summary && { location: stopped(location) }),
  });
}

/** Groups know no locations but those that are sent once. Words that can't stand with one are left out. */
function lastPlace({ latitude, longitude, accuracy }: SharedLocation, text: string): string {
  const place = { latitude, longitude, accuracy };
  const words = text === LOCATION_TEXT ? '' : text;
  return isPlaceCaption(words) ? formatStaticPlace(place, words) : formatStaticPlace(place);
}

/** Nobody follows the sender any further in another chat. */
function stopped(location: SharedLocation): SharedLocation {
  return { ...location, stoppedAt: location.stoppedAt ?? locationStop(location).stoppedAt };
}

/** After a failure the other chat tries again by itself. Whether the copy that the run waits for has left that way. */
export function hasCaughtUp({ target, pendingId }: ForwardRun): boolean {
  return pendingId !== undefined && hasLeft(target, pendingId);
}

function requireSent(target: OpenChat, id = ''): void {
  if (!hasLeft(target, id)) {
    throw new Error('Пересылка не завершена. Сообщение сохранено для повторной отправки.');
  }
}

function hasLeft({ messages }: OpenChat, id: string): boolean {
  const copy = messages.findLast(message => message.id === id && message.from === 'me');
  // One that was deleted meanwhile is nothing to wait for.
  return !copy || !!copy.deleted || !(copy.status === 'pending' || copy.secureFailure);
}
