/*
 * Tells the server over and over that this side is in a letter's room, and hands each answer to
 * `told`. A report goes out on entering, at each change of the app's state and every three seconds
 * in front. They share one counter, by which an outdated answer is recognized.
 */
import type { SocialLetter } from '@/model/letters/social-letter';
import type { JointRoomStatus } from '@/net/api/records/presence-and-privacy';
import { watchLeaving } from '@/platform/app-leaving';
import { appState } from '@/platform/app-state';
import type { Messenger } from '../personal/messenger/messenger';
import { supportRef } from './letter-refs';

const REPEAT_MS = 3000;

export const NOBODY_HERE: JointRoomStatus = { self: 'away', peer: 'away' };

/** This side is in the room of a letter, until the function is called that it gives back. `told` hears where both are. */
export function enterLetterRoom(
  hub: Messenger,
  letter: SocialLetter,
  told: (status: JointRoomStatus) => void,
): () => void {
  const { owner, id } = supportRef(letter, hub.publicKey!);
  /** Only the answer to the last one counts. */
  let reports = 0;
  let isAsking = false;
  const isInFront = () => appState.current === 'active';
  const tell = (isHere: boolean) => hub.api!.socialRoomPresence(owner, id, hub.instance, isHere);

  async function report(): Promise<void> {
    const own = ++reports;
    const isHere = isInFront();
    isAsking = true;
    if (!isHere) told(NOBODY_HERE);
    const status = await tell(isHere).catch(() => NOBODY_HERE);
    // A newer report or a leave has raised the counter meanwhile. `isAsking` is left alone, since
    // it may belong to the newer report by now.
    if (own !== reports) return;
    isAsking = false;
    // The app may have gone to the background during the request, and then the answer no longer
    // holds.
    told(isHere && isInFront() ? status : NOBODY_HERE);
  }
  const leave = () => {
    // Makes an answer still under way stale, so that it can't reach `told` after the leave.
    reports++;
    tell(false).catch(() => {});
  };

  const timer = setInterval(() => {
    if (!isAsking && isInFront()) void report();
  }, REPEAT_MS);
  const ends = [appState.watch(() => void report()), watchLeaving(leave)];
  void report();
  return () => {
    clearInterval(timer);
    for (const end of ends) end();
    leave();
  };
}
