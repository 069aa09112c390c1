/*
 * Works out when a letter has really been in front of the user's eyes, and reports it to the
 * letter store. While the app and a surrounding viewport allow it, a timer measures the card
 * against that viewport and calls a handler whenever enough of it is in sight. useEnvelopeSeen
 * runs this loop only for a letter that still owes a mark, so the loop ends once the letter's own
 * fields say that the mark is made.
 */
import { type RefObject, useContext, useEffect } from 'react';
import type { View } from 'react-native';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { recordSocialVisible } from '@/model/letters/letter-store';
import { type SocialLetter, socialHomeNotice, socialLetterRef } from '@/model/letters/social-letter';
import { placeOf, type ViewPlace } from '@/platform/view-place';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { mediaViewerCount, useAppVisible } from '@/ui/kit/windows/chat-cover';
import { EnvelopeViewport } from '@/ui/theme/envelope-viewport';

const LOOK_MS = 1000;

/** Notes that a letter was seen, once half of `view` is in sight and nothing covers it. */
export function useEnvelopeSeen(view: RefObject<View | null>, letter: SocialLetter, isShown: boolean): void {
  useSight(view, isShown && owesMark(letter), async () =>
    recordSocialVisible(await getIdentity(), socialLetterRef(letter)),
  );
}

/** Looks again and again whether half of `view` is in sight while that `isWanted`, and calls `seen` each time it is. */
export function useSight(view: RefObject<View | null>, isWanted: boolean, seen: () => void | Promise<void>): void {
  const viewport = useContext(EnvelopeViewport);
  const isInFront = useAppVisible();
  // Without a viewport from a parent there is nothing to measure against, so a card outside of one
  // never counts as seen.
  const isLooking = isWanted && isInFront && viewport?.enabled === true;
  const tell = useSteadyHandler(seen);
  useEffect(() => {
    if (!isLooking) return;
    let isLive = true;
    let isAtWork = false;
    const maySee = () => isLive && mediaViewerCount() <= viewport!.covers;
    const look = async () => {
      const [card, room] = [view.current, viewport!.ref.current];
      // A look is asynchronous and may outlast LOOK_MS. One that finds another at work gives up,
      // so that two can't tell the same sight at once.
      if (isAtWork || !card || !room || !maySee()) return;
      isAtWork = true;
      try {
        const isSeen = halfVisible(await placeOf(card), await placeOf(room as View));
        // Asked again after the measuring: meanwhile the effect may have ended or a media viewer
        // may have opened.
        if (isSeen && maySee()) await tell();
      } catch {
        // The next look tries again.
      }
      isAtWork = false;
    };
    void look();
    const timer = setInterval(() => void look(), LOOK_MS);
    return () => {
      isLive = false;
      clearInterval(timer);
    };
  }, [isLooking, view, viewport, tell]);
}

/** Whether at least half of `item` lies in `room`. */
export function halfVisible(item: ViewPlace, room: ViewPlace): boolean {
  const overlap = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.max(0, Math.min(item[start] + item[size], room[start] + room[size]) - Math.max(item[start], room[start]));
  // A card of 100 by 80 with 50 of its height in the room overlaps by 5000, which is over half of
  // 8000. Without the test of the area, a card of no size would pass as 0 >= 0.
  const area = item.width * item.height;
  return area > 0 && overlap('x', 'width') * overlap('y', 'height') >= area / 2;
}

function owesMark(letter: SocialLetter): boolean {
  const { mode, from, recipientSeenAt, declinedAt, seenPending } = letter;
  const isNews = mode === 'together' && from === 'peer' && !recipientSeenAt && !declinedAt && !seenPending;
  return isNews || socialHomeNotice(letter);
}
