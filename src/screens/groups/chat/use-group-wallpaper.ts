import { useEffect, useState } from 'react';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { Group } from '@/model/messages/groups/group-record';

/** The wallpaper that a group has given itself; the empty text for none. */
export function useGroupWallpaper(hub: GroupHub | undefined, group: Group | undefined): string {
  const { id, wallpaperRevision } = group ?? {};
  const isThere = group?.state === 'active' && !!group.hasWallpaper;
  const key = `${id} ${wallpaperRevision}`;
  const [shown, setShown] = useState<{ key: string; picture: string }>();
  useEffect(() => {
    if (!hub || !id || !isThere) return;
    let isCurrent = true;
    hub.wallpaper(id).then(
      picture => isCurrent && setShown({ key, picture }),
      // The own wallpaper stays in its place.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [hub, id, isThere, key]);
  return isThere && shown?.key === key ? shown.picture : '';
}
