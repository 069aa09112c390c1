import { useEffect, useReducer, useRef } from 'react';
import { followWithin, raceAbort } from '@/basics/abort';
import { createPosterThumbnail } from '@/chat/media/prepare/posters';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { acquireMediaResource } from '@/core/storage/cache/media-resources';
import type { AnyMessage, MessageRef, ReplyReference } from '@/model/messages/message-records';
import { pictured, replyReference } from '@/screens/message/bubble/quoted-message';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Nobody waits longer for the little picture of what is answered. */
const LONGEST_MS = 8000;

/** A message that is being answered: as it was chosen, and with the picture that was made for it since. */
type Choice = { plain: ReplyReference; full?: ReplyReference };

/** What is being answered in each chat, as long as the app runs: whoever looks into another one goes on with their answer. */
const choices = new WeakMap<MediaSource, Choice>();

/** The message that the user is answering in an open chat, whose media `source` has: no longer once it `isGone`. */
export function useReplyDraft(source: MediaSource | undefined, isGone: (quoted: MessageRef) => boolean) {
  const choice = source && choices.get(source);
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const setChoice = (next: Choice | undefined) => {
    if (!source) return;
    if (next) choices.set(source, next);
    else choices.delete(source);
    draw();
  };
  const picture = useRef<{ stop: () => void; ready?: Promise<ReplyReference> | undefined }>(undefined);
  const drop = () => {
    picture.current?.stop();
    picture.current = undefined;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat has none of this one's media
  useEffect(() => drop, [source]);

  const choose = (plain: ReplyReference | undefined) => {
    drop();
    setChoice(plain && { plain });
  };
  const fetchPicture = async (message: AnyMessage, plain: ReplyReference, from: MediaSource) => {
    const { controller, close } = followWithin(LONGEST_MS);
    const { signal } = controller;
    const ready = raceAbort(thumbnailOf(from, message, signal), signal, 'The picture came too late')
      .then(thumbnail => ({ ...plain, ...pictured(message, thumbnail) }))
      .catch(() => plain);
    // A photo that was quoted just now doesn't hold up the answer; the still of a video is what names it.
    picture.current = {
      stop: () => controller.abort(),
      ready: message.attachment?.kind === 'video' ? ready : undefined,
    };
    const full = await ready;
    close();
    if (choices.get(from)?.plain === plain) setChoice({ plain, full });
  };

  const unlessGone = (reply: ReplyReference | undefined) => (reply && !isGone(reply) ? reply : undefined);

  return {
    reply: unlessGone(choice?.full ?? choice?.plain),
    setReply: useSteadyHandler(choose),
    selectReply: useSteadyHandler((message: AnyMessage, author: string) => {
      const plain = replyReference(message, author);
      choose(plain);
      const { attachment, deleted } = message;
      const isMissing = !plain.thumbnail && (attachment?.kind === 'image' || attachment?.kind === 'video');
      if (isMissing && source && !deleted) void fetchPicture(message, plain, source);
    }),
    replyForSend: useSteadyHandler(async () =>
      unlessGone(choice && (await (picture.current?.ready ?? choice.full ?? choice.plain))),
    ),
    /** After a send: a reply chosen since stays. */
    clearSavedReply: useSteadyHandler((sent: ReplyReference | undefined) => {
      const known = source && choices.get(source);
      if (known && (sent === known.plain || sent === known.full)) setChoice(undefined);
    }),
  };
}

async function thumbnailOf(source: MediaSource, message: AnyMessage, signal: AbortSignal): Promise<string | undefined> {
  const { promise, release } = acquireMediaResource(source, message);
  signal.addEventListener('abort', release);
  try {
    const resource = await promise;
    const still = () => (message.attachment?.kind === 'video' ? resource.posterUrl : resource.previewUrl);
    if (!still()) await resource.previewReady;
    const uri = still() ?? (message.attachment?.kind === 'image' ? resource.url : undefined);
    return uri && !resource.unavailable ? await createPosterThumbnail(uri, signal) : undefined;
  } finally {
    signal.removeEventListener('abort', release);
    release();
  }
}
