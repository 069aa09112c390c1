import { useEffect, useReducer, useState } from 'react';
import { isOutage } from '@/basics/outage';
import { failureText } from '@/core/i18n/failure-text';
import { mediaResourceKey, type ResourceMessage } from '@/core/storage/cache/media-resource-keys';
import type { MediaResource, MediaSource } from '@/core/storage/cache/media-resource-loading';
import { acquireMediaResource, loadNativeMediaResource, peekMediaResource } from '@/core/storage/cache/media-resources';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import { statusOf } from '@/net/api/client/request-errors';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Its file went while it was shown. */
export const MEDIA_GONE = 'Медиа удалено.';

/** Its file can't be had any more: nobody needs to try again. */
export const FILE_GONE = 'Файл больше недоступен.';

/** Whether it is of no use to try again after this error. */
export const isGoneForGood = (error: string | undefined) => error === FILE_GONE || error === MEDIA_REMOVED;

type ShownMedia = {
  resource?: MediaResource | undefined;
  /** Why there is none, in Russian. */
  error?: string;
  /** Only the way to the server is to blame. */
  isCutOff?: boolean;
};

/**
 * The media of a message as a file, kept while it is shown. Without a `source` it comes from what is stored of the chat
 * with `peerKey`. Another `attempt` loads it again, and so does the network that returns to a device where it couldn't be had.
 */
export function useNativeMediaResource(
  source: MediaSource | undefined,
  message: ResourceMessage,
  peerKey: string | undefined,
  attempt: number,
): ShownMedia {
  const key = mediaResourceKey(message);
  const [returns, goOn] = useReducer((count: number) => count + 1, 0);
  const turn = `${attempt} ${returns}`;
  const [shown, setShown] = useState<ShownMedia & { key: string; turn: string }>();
  const load = useMediaLoader();
  const start = useSteadyHandler(() =>
    load(
      source,
      message,
      peerKey,
      resource => setShown({ key, turn, resource }),
      (error, isCutOff) => setShown({ key, turn, error, isCutOff }),
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: all that makes it another file
  useEffect(start, [start, source, key, peerKey, turn]);
  const isCurrent = shown?.key === key && (shown.resource ? !shown.resource.unavailable : shown.turn === turn);
  useServerReturn(isCurrent && shown.isCutOff === true, goOn);
  return isCurrent ? shown : { resource: peekMediaResource(source, message) };
}

/** Gives back the function that ends the wait. */
type LoadMedia = (
  source: MediaSource | undefined,
  message: ResourceMessage,
  peerKey: string | undefined,
  /** Called again when the file has gained its preview. */
  show: (resource: MediaResource) => void,
  /** Also called when the file goes while it is shown. */
  fail: (error: string, isCutOff: boolean) => void,
) => () => void;

/** Loads one file after the other. The one that is shown is kept until the next is there, or its view goes. */
export function useMediaLoader(): LoadMedia {
  const [loader] = useState(createMediaLoader);
  useEffect(() => loader.close, [loader]);
  return loader.load;
}

function createMediaLoader(): { load: LoadMedia; close: () => void } {
  let letGo = () => {};
  return {
    load(source, message, peerKey, show, fail) {
      let isWanted = true;
      const { promise, release } = acquireMedia(source, message, peerKey);
      promise.then(
        resource => {
          if (!isWanted) return;
          isWanted = false;
          letGo();
          let isHeld = true;
          const tell = () => {
            if (!resource.unavailable) show(resource);
            else void whyGone(source, message).then(reason => isHeld && fail(reason, false));
          };
          tell();
          const unwatch = resource.watch(tell);
          letGo = () => {
            isHeld = false;
            unwatch();
            release();
          };
        },
        (error: Error) => {
          if (isWanted) fail(statusOf(error) === 410 ? FILE_GONE : failureText(error), isOutage(error));
        },
      );
      return () => {
        if (isWanted) release();
        isWanted = false;
      };
    },
    close: () => letGo(),
  };
}

/** Why a file went while it was shown. */
async function whyGone(source: MediaSource | undefined, message: ResourceMessage): Promise<string> {
  try {
    await (await source?.preparedMediaContext?.(message))?.assertAvailable();
  } catch (error) {
    if ((error as Error).message === MEDIA_REMOVED) return MEDIA_REMOVED;
  }
  return MEDIA_GONE;
}

/** The media of a message as a file, kept until `release`. */
export function acquireMedia(
  source: MediaSource | undefined,
  message: ResourceMessage,
  peerKey: string | undefined,
): { promise: Promise<MediaResource>; release: () => void } {
  if (source) return acquireMediaResource(source, message);
  const loading = new AbortController();
  const promise = loadNativeMediaResource(undefined, message, peerKey, loading.signal);
  return {
    promise,
    release() {
      loading.abort();
      promise.then(resource => resource.dispose()).catch(() => {});
    },
  };
}
