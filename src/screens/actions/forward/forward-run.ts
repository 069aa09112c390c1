import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OpenChat } from '@/chat/open-chat';
import { locationStop, locationWords, type SharedLocation } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { formatStaticPlace, isPlaceCaption } from '@/model/messages/place-text';

/** What has the media of the messages that are forwarded. */
export type ForwardSource = Pick<OpenChat, 'attachmentData' | 'voiceData'>;

/** Messages on their way from one chat to another. A new record takes its place with every step. */
export type ForwardRun = {
  /** The chat that gets them. */
  readonly target: OpenChat;
  /** The copies that it has stored. They leave by themselves, whatever becomes of this window. */
  readonly copies: readonly string[];
  /** What it doesn't have yet, in order. */
  readonly left: readonly ChatMessage[];
};

export function startForwardRun(target: OpenChat, messages: readonly ChatMessage[]): ForwardRun {
  return { target, copies: [], left: messages };
}

/**
 * Resolves when the other chat has stored all that is left, in its order. After a failure it is called again with the last run
 * that `change` got: nothing is stored twice. What is no longer there by its turn is left out.
 */
export async function continueForwardRun(
  run: ForwardRun,
  source: ForwardSource,
  isThere: (message: ChatMessage) => boolean,
  change: (run: ForwardRun) => void,
): Promise<void> {
  const { target } = run;
  let { copies, left } = run;
  while (left.length) {
    const [next, ...others] = left;
    if (isThere(next!)) {
      await awaitLocalMessageSave(saved =>
        sendCopy(next!, source, target, id => {
          copies = [...copies, id];
          saved();
        }),
      );
    }
    left = others;
    change({ target, copies, left });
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
  const words = locationWords(text);
  return isPlaceCaption(words) ? formatStaticPlace(place, words) : formatStaticPlace(place);
}

/** Nobody follows the sender any further in another chat. */
function stopped(location: SharedLocation): SharedLocation {
  return { ...location, stoppedAt: location.stoppedAt ?? locationStop(location).stoppedAt };
}

/** The copies that the other chat still has to send. */
export function waitingCopies({ target, copies }: ForwardRun): string[] {
  return copies.filter(id => !hasLeft(target, id));
}

function hasLeft({ messages }: OpenChat, id: string): boolean {
  const copy = messages.findLast(message => message.id === id && message.from === 'me');
  // One that was deleted meanwhile is nothing to wait for.
  return !copy || !!copy.deleted || !(copy.status === 'pending' || copy.secureFailure);
}
