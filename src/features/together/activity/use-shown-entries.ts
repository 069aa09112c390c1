import { useState } from 'react';
import { createKeptRecord } from '@/basics/use-part';
import { entryKey, type ToolEntry } from '@/model/activities/packet-text';

/** Keeps which messages are on screen, for whoever asks: the chat isn't drawn again as they change. */
export function useShownEntries() {
  const [shown] = useState(() => createKeptRecord<ReadonlySet<string>>(new Set()));
  const [onShown] = useState(() => (entries: readonly ToolEntry[]) => {
    shown.put(new Set(entries.map(entryKey)));
    shown.notify();
  });
  return { shown, onShown };
}
