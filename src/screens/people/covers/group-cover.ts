/*
 * Picks the cover that a person's groups hold for them and fetches its picture through the groups'
 * hub. A change of hub, group, person or cover starts a fresh load and aborts the one before. The
 * revision is returned at once, the image after loading.
 */
import { useEffect, useState } from 'react';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import { compareProfileCovers, type ProfileCover } from '@/core/formats/special-content';
import { groupProfileCover } from '@/model/contacts/own-profile/cover';

const MOST_TRIES = 3;
const PAUSE_MS = 5000;

/** The cover that a person shows in common groups, unless `known` is newer. Its picture comes later. */
export function useGroupProfileCover(
  peer: string,
  known: ProfileCover | undefined,
): { revision?: string | undefined; image?: string | undefined } {
  const hub = useGroups(groups => groups.hub);
  const newest = useGroups(groups => groupProfileCover(groups.hub?.groups ?? [], peer));
  // On a tie the group's cover wins; with `known` strictly newer, the result stays empty and
  // nothing is loaded.
  const isOld = !newest || (known && compareProfileCovers(newest.cover, known) < 0);
  const { groupId, cover } = isOld ? {} : newest;
  const { revision, updatedAt, removed } = cover ?? {};
  const [loaded, setLoaded] = useState<{ revision: string; image: string | undefined }>();
  useEffect(() => {
    if (!hub || !groupId || !revision || !updatedAt || removed) return;
    const control = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const load = async (tries: number) => {
      try {
        const image = await hub.profileCover(groupId, peer, { revision, updatedAt }, control.signal);
        if (!control.signal.aborted) setLoaded({ revision, image });
      } catch {
        // Three requests at most, five seconds apart; an abort ends the series.
        if (!control.signal.aborted && tries < MOST_TRIES) timer = setTimeout(load, PAUSE_MS, tries + 1);
      }
    };
    void load(1);
    return () => {
      control.abort();
      clearTimeout(timer);
    };
  }, [hub, groupId, peer, revision, updatedAt, removed]);
  // A picture loaded for an earlier revision is held back.
  return { revision, image: loaded && loaded.revision === revision && !removed ? loaded.image : undefined };
}
