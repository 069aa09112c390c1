import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { Contact } from '@/model/contacts/contact-record';
import type { HeldRecorder } from '../drag/use-still-list';

/** So long a finger may take to come back for what people add. */
const COMES_BACK_MS = 5000;

/**
 * The rows in the order that they had when a finger began to record. Whoever is spoken to moves to the top as soon as that
 * is stored: what is added by another hold at the same place would reach somebody else.
 */
export function useSteadyRows(rows: readonly Contact[], recorder: HeldRecorder): readonly Contact[] {
  const isHeld = useSyncExternalStore(recorder.watch, recorder.isRecording);
  const [order, setOrder] = useState<readonly string[]>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: as they stand when a hold begins
  useEffect(() => {
    if (isHeld) {
      setOrder(known => known ?? rows.map(({ publicKey }) => publicKey));
      return;
    }
    const timer = setTimeout(() => setOrder(undefined), COMES_BACK_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);
  return useMemo(() => {
    // Other people are shown by now, as those who are searched for.
    if (order?.length !== rows.length) return rows;
    const known = new Map(rows.map(contact => [contact.publicKey, contact]));
    const steady = order.flatMap(key => known.get(key) ?? []);
    return steady.length === rows.length ? steady : rows;
  }, [rows, order]);
}
