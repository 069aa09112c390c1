import { type ComponentType, useEffect, useReducer, useState } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { type ServerStoryEntry, serverStoryEntries } from '@/chat/stories/feed';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { StatusStage } from './stage';

export type StoryViewerProps = {
  hub: Messenger;
  /** Of one author, the oldest first. */
  entries: readonly ServerStoryEntry[];
  isOwn: boolean;
  isLoading: boolean;
  error: string;
  onRetry(): void;
  /** Leaves for the composer. */
  onAdd(): void;
  onClose(): void;
};

export type StatusComposerProps = {
  hub: Messenger;
  /** The own statuses that count towards the limit. */
  count: number;
  onClose(): void;
  /** Leaves for the own statuses. */
  onView(): void;
};

type Screens = { Viewer: ComponentType<StoryViewerProps>; Composer: ComponentType<StatusComposerProps> };

/** Keeps the statuses of the open profile, and shows them above everything else when a screen asks for it. */
export function StatusRuntime({ Viewer, Composer }: Screens) {
  const { watch } = useMessengerSource();
  const hub = useHub(hub => hub);
  const [stage, setStage] = useState<StatusStage>();
  const [, draw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!hub) return;
    const opened = new StatusStage(hub);
    const ends = [watch(() => opened.update()), opened.watch(draw)];
    setStage(opened);
    return () => {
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
      <Composer
        hub={stage.hub}
        count={stage.ownCount}
        onClose={() => stage.leave(visit)}
        onView={() => stage.leave(visit, 'me')}
      />
    );
  }
  const isOwn = target === 'me';
  return (
    <Viewer
      key={target}
      hub={stage.hub}
      entries={serverStoryEntries(stage.hub, target)}
      isOwn={isOwn}
      isLoading={isLoading}
      error={error}
      onRetry={() => stage.open(target)}
      onAdd={() => stage.leave(visit, 'create')}
      onClose={() => stage.leave(visit, isOwn ? 'create' : undefined)}
    />
  );
}
