import { useEffect } from 'react';
import { createKeptRecord, type WatchedRecord } from '@/basics/use-part';
import { hasBegunWork, watchBegunWork } from '@/ui/kit/windows/begun-work';

/** Something that comes by itself, or from outside of the app, and leads somebody elsewhere. */
export type Arrival = {
  /**
   * Chats and letters are what somebody wants to see: of these the last one alone is meant. A letter only lies over what is open,
   * as does all that a call brings.
   */
  kind: 'chat' | 'letter' | 'invitation' | 'call';
  /** What people read while it waits, in Russian, and whom it names. Without a text it waits silently. */
  text?: string;
  name?: string;
  go: () => void;
};

const { current, watch, put, notify } = createKeptRecord<readonly Arrival[]>([]);

/** What waits for somebody to finish what they are making. */
export const arrivals: WatchedRecord<readonly Arrival[]> = { current, watch };

const isWanted = ({ kind }: Arrival) => kind === 'chat' || kind === 'letter';

/** Leads there once nobody is disturbed by it: now, or later. Gives back what withdraws it. */
export function arrive(arrival: Arrival): () => void {
  if (isWanted(arrival)) forgetWanted();
  put([...current(), arrival]);
  notify();
  return () => withdraw(other => other === arrival);
}

/** For the router, as somebody goes to a chat: that is where they want to be, whatever they wanted to see before. */
export function forgetWanted(): void {
  withdraw(isWanted);
}

function withdraw(isMeant: (arrival: Arrival) => boolean): void {
  if (!current().some(isMeant)) return;
  put(current().filter(arrival => !isMeant(arrival)));
  notify();
}

/** The same for a chat, whose `name` people read meanwhile. */
export function arriveAtChat(name: string, go: () => void): () => void {
  return arrive({ kind: 'chat', text: 'Чат «{0}» откроется, когда вы здесь закончите.', name, go });
}

/**
 * For the router alone, which lets in what has arrived as long as `isOpen`, and nobody is making anything. Whoever leaves an
 * invitation has it no more: while they are `isInvited`, chats wait, too.
 */
export function useArrivals(isOpen: boolean, isInvited = false): void {
  useEffect(() => {
    if (!isOpen) return;
    let isTaken = isInvited;
    const look = () => {
      if (hasBegunWork()) return;
      isTaken ||= current().some(({ kind }) => kind === 'invitation');
      const due = current().filter(({ kind }) => !isTaken || kind !== 'chat');
      if (!due.length) return;
      put(current().filter(arrival => !due.includes(arrival)));
      notify();
      for (const { go } of due) go();
    };
    const stops = [watch(look), watchBegunWork(look)];
    look();
    return () => {
      for (const stop of stops) stop();
    };
  }, [isOpen, isInvited]);
}
