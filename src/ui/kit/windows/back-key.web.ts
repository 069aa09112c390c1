import { useLayoutEffect, useRef } from 'react';
import type { ModalProps } from 'react-native';

const open = new Map<number, () => void>();

function hear(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.repeat || event.isComposing) return;
  // A question of the browser's own stands above all windows, and takes the key itself.
  if (document.querySelector('dialog[open]')) return;
  event.stopPropagation();
  open.get(Math.max(...open.keys()))?.();
}

/** The browser's own window hears Escape only once it has faded in, and still while it fades out: another one would close. */
export function useBackKey(order: number | undefined, goBack: ModalProps['onRequestClose']): undefined {
  const latest = useRef(goBack);
  useLayoutEffect(() => {
    latest.current = goBack;
  });
  useLayoutEffect(() => {
    if (order === undefined) return;
    open.set(order, () => (latest.current as (() => void) | undefined)?.());
    document.addEventListener('keydown', hear, true);
    return () => {
      open.delete(order);
      if (!open.size) document.removeEventListener('keydown', hear, true);
    };
  }, [order]);
}
