import { useEffect, useState } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { failureText } from '@/core/i18n/failure-text';
import { storySessionBuffer } from '@/core/storage/cache/story-buffer';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { storyPlaybackWindow } from './playback-window';

/** The file of the status at `index`, or why there is none, in Russian. Once it is here, those that follow are fetched. */
export function useStoryFile(hub: Messenger, entries: readonly ServerStoryEntry[], index: number) {
  const [file, setFile] = useState<{ uri?: string; error?: string }>({});
  const isShown = useShown();
  const [current, ...next] = storyPlaybackWindow(entries, index);
  const wanted = [current!, ...next].map(({ id, attachment }) => id + attachment.digest).join(':');

  const retain = useSteadyHandler(() => storySessionBuffer(hub).retain([current!, ...next]));
  const load = useSteadyHandler(async () => {
    const buffer = storySessionBuffer(hub);
    buffer.prioritize(current!);
    const loaded = await buffer.get(current!).then(
      uri => ({ uri }),
      failure => ({ error: failureText(failure) }),
    );
    if (isShown.current) setFile(loaded);
  });
  const loadNext = useSteadyHandler(() => {
    for (const entry of next) {
      storySessionBuffer(hub)
        .get(entry)
        .catch(() => {});
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: it names what is wanted
  useEffect(retain, [retain, wanted]);
  useEffect(() => void load(), [load]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is wanted names the next one
  useEffect(() => {
    if (file.uri) loadNext();
  }, [loadNext, file.uri, wanted]);
  return file;
}
