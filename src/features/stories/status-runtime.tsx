/*
 * Ties a StatusStage to the hub that is signed in and draws what the stage shows: the composer,
 * the viewer or nothing. Screens open statuses through what the stage provides, and the handlers
 * here send the user's choices back to it.
 */
import { useEffect, useReducer, useState } from 'react';
import { serverStoryEntries } from '@/chat/stories/feed';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { NativeStatusComposer } from './composer/status-composer';
import { StatusStage } from './stage';
import { NativeStoryViewer } from './viewer/story-viewer';

/** Keeps the statuses of the open profile, and shows them above everything else when a screen asks for it. */
export function StatusRuntime() {
  const { watch } = useMessengerSource();
  const hub = useHub(hub => hub);
  const [stage, setStage] = useState<StatusStage>();
  // The stage changes its own `shown` field, which React can't notice, so its listener forces a
  // new drawing.
  const [, draw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!hub) return;
    const opened = new StatusStage(hub);
    const ends = [watch(() => opened.update()), opened.watch(draw)];
    setStage(opened);
    return () => {
      // Listeners go first, so that closing the stage reaches neither of them.
      for (const end of ends) end();
      opened.close();
      setStage(undefined);
    };
  }, [hub, watch]);

  const shown = stage?.shown;
  if (!stage || !shown) return null;
  const { target, visit, isLoading, error } = shown;
  if (target === 'create') {
    return (
      <NativeStatusComposer
        hub={stage.hub}
        count={stage.ownCount}
        onClose={() => stage.leave(visit)}
        onView={() => stage.leave(visit, 'me')}
      />
    );
  }
  // The key starts the viewer anew for another author, but keeps it through a retry, which changes
  // only the visit.
  return (
    <NativeStoryViewer
      key={target}
      hub={stage.hub}
      author={target}
      entries={serverStoryEntries(stage.hub, target)}
      isLoading={isLoading}
      error={error}
      onRetry={() => stage.open(target)}
      onAdd={() => stage.leave(visit, 'create')}
      onClose={() => stage.leave(visit, target === 'me' ? 'create' : undefined)}
    />
  );
}
