import { useEffect, useState } from 'react';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import type { Group } from '@/model/messages/groups/group-record';

/** The wallpaper that a group has given itself; the empty text for none. The last one stays until the next has come. */
export function useGroupWallpaper(hub: GroupHub | undefined, group: Group | undefined): string {
  const { id, wallpaperRevision } = group ?? {};
  const isThere = group?.state === 'active' && !!group.hasWallpaper;
  const isOnline = useGroups(groups => !!groups.hub?.online);
  const [shown, setShown] = useState<{ id: string; revision: number | undefined; picture: string }>();
  const isShown = shown?.id === id && shown?.revision === wallpaperRevision;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what couldn't be fetched is tried again when the server is back
  useEffect(() => {
    if (!hub || !id || !isThere || isShown) return;
    let isCurrent = true;
    hub.wallpaper(id).then(
      picture => isCurrent && setShown({ id, revision: wallpaperRevision, picture }),
      // The own wallpaper stays in its place.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [hub, id, isThere, isShown, wallpaperRevision, isOnline]);
  return isThere && shown && shown.id === id ? shown.picture : '';
}
