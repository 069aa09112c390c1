/*
 * Gives the rows inside it a function, through a context, that opens a message full screen, and
 * keeps the opened message as state above those rows. A video that is still arriving goes to a
 * window that plays one address to the end; everything else goes to a window that loads one
 * resource at a time and moves between neighbours. Both windows look their message up in the
 * current list by its gallery key on each render, and close themselves once it is gone.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { progressivePreviewRatio } from '@/core/formats/progressive-preview';
import { t } from '@/core/i18n/language';
import type { MediaResource } from '@/core/storage/cache/media-resource-loading';
import { peekMediaResource } from '@/core/storage/cache/media-resources';
import type { AnyMessage } from '@/model/messages/message-records';
import { useMediaLoader } from '@/screens/media/resource/media-resource';
import type { ChatMediaSource } from '@/screens/media/resource/media-source';
import { NativeMediaViewer } from '@/screens/media/viewer/media-viewer';
import { spotOfPicture } from '@/screens/media/viewer/picture-spots';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { openGroupPreview } from './group-preview';
import { ChatMediaGalleryContext, galleryMessageKey, galleryMessages } from './media-gallery';
import { streamedVideoState } from './streamed-video';

type GalleryProps = {
  /** Of the whole chat. */
  messages: readonly AnyMessage[];
  author: (message: AnyMessage) => string;
  onForward?: (message: AnyMessage) => void;
  source: ChatMediaSource | undefined;
  peerKey: string | undefined;
  onDelete: (message: AnyMessage) => void;
};

/** Lets the photos and videos of the chat inside it open full screen, wherever their rows go meanwhile. */
export function ChatMediaGallery({ children, ...gallery }: GalleryProps & { children: ReactNode }) {
  const [opened, setOpened] = useState<AnyMessage>();
  // Decided by the message as it was when it was opened. `opened` stays the same object when the
  // chat gets a newer version of it, so the window isn't swapped in the middle of playing.
  const Window =
    opened && (streamedVideoState(opened) || opened.mediaDownload) ? ArrivingVideoWindow : ChatGalleryWindow;
  return (
    <ChatMediaGalleryContext.Provider value={setOpened}>
      {children}
      {opened && <Window {...gallery} opened={opened} onClose={() => setOpened(undefined)} />}
    </ChatMediaGalleryContext.Provider>
  );
}

type ChatGalleryWindowProps = GalleryProps & { opened: AnyMessage; onClose: () => void };

/** A video that still comes in. What is played stays the same while it grows, also when it is whole meanwhile. */
function ArrivingVideoWindow({ opened, messages, author, source, onDelete, onClose }: ChatGalleryWindowProps) {
  const [uri, setUri] = useState<string>();
  // Taken from the current list, so author, time and deletion follow the newest version, while the
  // address being played still comes from `opened`.
  const message = messages.find(each => !each.deleted && galleryMessageKey(each) === galleryMessageKey(opened));
  // The parent passes a new `onClose` whenever it renders. As a dependency of the effect below,
  // that one would close the video and open it again each time.
  const close = useSteadyHandler(onClose);
  const isGone = !message;
  useEffect(() => {
    if (isGone) close();
  }, [isGone, close]);
  useEffect(() => {
    let isShown = true;
    // A group preview goes first, then what the source offers itself. With neither there is
    // nothing to play and the window closes at once.
    const video = openGroupPreview(source, opened) ?? source?.mediaV2Resource?.(opened);
    if (!video) return close();
    video.then(
      found => isShown && setUri(found.uri),
      () => isShown && close(),
    );
    return () => {
      isShown = false;
      // Waits for the same promise, so a video that opens only after the window has gone is closed
      // as well. The catch is for an opening that failed: that was dealt with above and must not
      // surface as an unhandled rejection.
      video.then(found => 'close' in found && found.close()).catch(() => {});
    };
  }, [source, opened, close]);
  if (!message || !uri) return null;
  return (
    <NativeMediaViewer
      {...pageOf(message, undefined)}
      uri={uri}
      author={author(message)}
      onClose={onClose}
      onDelete={() => onDelete(message)}
    />
  );
}

/** One photo or video full screen, from which the user goes on to the others of the chat. */
function ChatGalleryWindow(props: ChatGalleryWindowProps) {
  const { opened, messages, author, source, peerKey, onForward, onDelete, onClose } = props;
  const media = useMemo(() => galleryMessages(messages), [messages]);
  // What is on the screen. It is replaced only when the next resource has arrived, so the old
  // picture stays during a load.
  const [shown, setShown] = useState<{ key: string; resource: MediaResource }>();
  /** What is being loaded. */
  const [target, setTarget] = useState<AnyMessage | undefined>(opened);
  const [error, setError] = useState('');
  // Searched by key on each render, because messages that come or go before it move its place. If
  // it isn't found the place is -1, and `media[-1]` is undefined.
  const place = media.findIndex(message => galleryMessageKey(message) === shown?.key);
  const message = media[place];

  const close = useSteadyHandler(onClose);
  // Before the first load nothing is shown yet; that must not count as gone, or the window would
  // close before it appeared.
  const isGone = shown && !message;
  useEffect(() => {
    if (isGone) close();
  }, [isGone, close]);

  const load = useMediaLoader();
  const fail = useSteadyHandler((reason: string) => {
    // If the very first load fails there is no picture to stay on, so the window closes. A later
    // failure keeps the shown one and puts the reason beside it.
    if (!shown || !target) return close();
    setError(t(reason));
    setTarget(undefined);
  });
  useEffect(() => {
    if (!target) return;
    const show = (resource: MediaResource) => {
      setShown({ key: galleryMessageKey(target), resource });
      // Without a target the effect runs again, which calls the cleanup that `load` gave back, and
      // the neighbours can be asked for again.
      setTarget(current => (current === target ? undefined : current));
    };
    return load(source, target, peerKey, show, fail);
  }, [load, target, source, peerKey, fail]);

  if (!shown || !message) return null;
  // At place 0 of three, the previous one is `media[-1]`, so there is no way back, and the next
  // one is `media[1]`.
  const neighbour = (next: AnyMessage | undefined) =>
    next && {
      key: galleryMessageKey(next),
      still: stillOf(next, peekMediaResource(source, next)),
      show() {
        // One load at a time: a press during a load is dropped.
        if (target) return;
        setError('');
        setTarget(next);
      },
    };
  // Forwarding and deleting are left out once the user has moved on to another message.
  const isOpened = shown.key === galleryMessageKey(opened);
  return (
    <NativeMediaViewer
      {...pageOf(message, shown.resource)}
      uri={shown.resource.url}
      author={author(message)}
      onClose={onClose}
      onForward={isOpened && onForward ? () => onForward(message) : undefined}
      onDelete={isOpened ? () => onDelete(message) : undefined}
      navigation={{
        previous: neighbour(media[place - 1]),
        next: neighbour(media[place + 1]),
        busy: target !== undefined,
        error,
      }}
    />
  );
}

/** What the viewer is told of a message. */
function pageOf(message: AnyMessage, resource: MediaResource | undefined) {
  // Needs a message with an attachment; this isn't checked here.
  const meta = message.attachment!;
  const pageKey = galleryMessageKey(message);
  return {
    meta,
    pageKey,
    time: message.time,
    still: stillOf(message, resource),
    ratio: resource?.ratio ?? progressivePreviewRatio(meta.delivery?.preview),
    spot: spotOfPicture(pageKey),
    fullscreenVideo: true,
  };
}

/** The picture that is already there: the one in the chat, or the little one that came with the message. */
function stillOf({ attachment }: AnyMessage, resource: MediaResource | undefined): string | undefined {
  return resource?.previewUrl ?? resource?.posterUrl ?? attachment?.delivery?.preview;
}
