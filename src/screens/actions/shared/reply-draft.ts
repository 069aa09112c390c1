/*
 * Keeps the reply begun in an open chat, with a little picture of the quoted message where one can
 * be made. The draft lies in `composerDrafts` under the chat's owner and target; the hook
 * subscribes to it there, which is why it outlasts the component. Choosing a message stores a
 * plain reference at once, then the picture is fetched in the background and a fuller reference
 * takes its place. After a send, the reply that was sent is handed back to be cleared.
 */
import { useCallback, useEffect, useRef, useSyncExternalStore } from 'react';
import { followWithin, raceAbort } from '@/basics/abort';
import { createPosterThumbnail } from '@/chat/media/prepare/posters';
import type { OpenChat } from '@/chat/open-chat';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { acquireMediaResource } from '@/core/storage/cache/media-resources';
import type { AnyMessage, MessageRef, ReplyReference } from '@/model/messages/message-records';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { pictured, replyReference } from '@/screens/message/bubble/quoted-message';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Nobody waits longer for the little picture of what is answered. */
const LONGEST_MS = 8000;

type AnsweredChat = MediaSource & Pick<OpenChat, 'publicKey' | 'target'>;

const addressOf = ({ publicKey: owner, target }: AnsweredChat) => ({ owner, target });

/** The message that the user is answering in an open chat, also after they looked into another one: no longer once it `isGone`. */
export function useReplyDraft(chat: AnsweredChat | undefined, isGone: (quoted: MessageRef) => boolean) {
  const read = () => chat && composerDrafts.reply(addressOf(chat));
  // Has to stay the same function while the chat does: `useSyncExternalStore` subscribes again
  // whenever it is given another one.
  const watch = useCallback(
    (changed: () => void) => (chat ? composerDrafts.watchReply(addressOf(chat), changed) : () => {}),
    [chat],
  );
  const chosen = useSyncExternalStore(watch, read);
  // The fetch begun last. `ready` is set only where a send has to wait for it.
  const picture = useRef<{ stop: () => void; ready?: Promise<ReplyReference> | undefined }>(undefined);
  const drop = () => {
    picture.current?.stop();
    picture.current = undefined;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat has none of this one's media
  useEffect(() => drop, [chat]);

  // The old fetch is stopped first, so its picture can't hold up a send of the new reply.
  const choose = (plain: ReplyReference | undefined) => {
    drop();
    if (chat) composerDrafts.answer(addressOf(chat), plain);
  };
  const fetchPicture = async (message: AnyMessage, plain: ReplyReference, from: AnsweredChat) => {
    const { controller, close } = followWithin(LONGEST_MS);
    const { signal } = controller;
    // Never rejects: a failure, an abort and a timeout all give back `plain` itself, so comparing
    // with `plain` tells whether there is a picture.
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
    // Compared as an object, not by id: if the user has chosen another reply or none meanwhile,
    // the picture is thrown away. The address is that of `from`, as the hook may show another chat
    // by now.
    if (full !== plain && composerDrafts.reply(addressOf(from)) === plain) composerDrafts.answer(addressOf(from), full);
  };

  // Only hides the reply; the stored draft stays.
  const unlessGone = (reply: ReplyReference | undefined) => (reply && !isGone(reply) ? reply : undefined);

  return {
    reply: unlessGone(chosen),
    setReply: useSteadyHandler(choose),
    selectReply: useSteadyHandler((message: AnyMessage, author: string) => {
      const plain = replyReference(message, author);
      choose(plain);
      const { attachment, deleted } = message;
      const isMissing = !plain.thumbnail && (attachment?.kind === 'image' || attachment?.kind === 'video');
      if (isMissing && chat && !deleted) void fetchPicture(message, plain, chat);
    }),
    replyForSend: useSteadyHandler(async () => unlessGone(chosen && (await (picture.current?.ready ?? chosen)))),
    /** After a send: a reply chosen since stays. */
    clearSavedReply: useSteadyHandler((sent: ReplyReference | undefined) => {
      // Read from the store now, not taken from the last render.
      const known = read();
      // Its picture may have come since.
      if (chat && sent && known?.id === sent.id && known.author === sent.author) {
        composerDrafts.answer(addressOf(chat), undefined);
      }
    }),
  };
}

async function thumbnailOf(source: MediaSource, message: AnyMessage, signal: AbortSignal): Promise<string | undefined> {
  const { promise, release } = acquireMediaResource(source, message);
  // An abort lets go of the resource at once, without waiting for `promise` to settle.
  signal.addEventListener('abort', release);
  try {
    const resource = await promise;
    // A function, because the address is read a second time after `previewReady`.
    const still = () => (message.attachment?.kind === 'video' ? resource.posterUrl : resource.previewUrl);
    if (!still()) await resource.previewReady;
    // A photo without a preview falls back on the photo itself; a video without a poster gets no
    // picture.
    const uri = still() ?? (message.attachment?.kind === 'image' ? resource.url : undefined);
    return uri && !resource.unavailable ? await createPosterThumbnail(uri, signal) : undefined;
  } finally {
    signal.removeEventListener('abort', release);
    release();
  }
}
