import { useEffect } from 'react';
import { createKeptRecord, type WatchedRecord } from '@/basics/use-part';
import { hasBegunWork, watchBegunWork } from '@/ui/kit/windows/begun-work';

/** Something that comes by itself, or from outside of the app, and leads somebody elsewhere. */
export type Arrival = {
  /** What people read while it waits, in Russian, and whom it names. Without a text it waits silently. */
  text?: string;
  name?: string;
  /** What it puts into the place of the open chat or page; a window only lies over that. */
  shows?: 'chat' | 'invitation';
  go: () => void;
};

const { current, watch, put, notify } = createKeptRecord<readonly Arrival[]>([]);

/** What waits for somebody to finish what they are making. */
export const arrivals: WatchedRecord<readonly Arrival[]> = { current, watch };

/** Leads there once nobody is disturbed by it: now, or later. Gives back what withdraws it. */
export function arrive(arrival: Arrival): () => void {
  put([...current(), arrival]);
  notify();
  return () => {
    if (!current().includes(arrival)) return;
    put(current().filter(other => other !== arrival));
    notify();
  };
}

/** The same for a chat, whose `name` people read meanwhile. */
export function arriveAtChat(name: string, go: () => void): () => void {
  return arrive({ text: 'Чат «{0}» откроется, когда вы здесь закончите.', name, shows: 'chat', go });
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
      isTaken ||= current().some(({ shows }) => shows === 'invitation');
      const due = current().filter(({ shows }) => !isTaken || shows !== 'chat');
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
