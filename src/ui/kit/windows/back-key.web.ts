import { useLayoutEffect, useRef } from 'react';
import type { ModalProps } from 'react-native';
import { takeBackRequest } from '@/platform/back-request';

const open = new Map<number, () => void>();

function hear(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.repeat || event.isComposing) return;
  // A question of the browser's own stands above all windows, and takes the key itself.
  if (document.querySelector('dialog[open]')) return;
  event.stopPropagation();
  // The same press would answer a question that it has led to.
  event.preventDefault();
  open.get(Math.max(...open.keys()))?.();
}

/**
 * Escape, and the "back" of the browser. The browser's own window hears Escape only once it has faded in, and still while
 * it fades out: another one would close.
 */
export function useBackKey(order: number | undefined, goBack: ModalProps['onRequestClose']): undefined {
  const latest = useRef(goBack);
  useLayoutEffect(() => {
    latest.current = goBack;
  });
  useLayoutEffect(() => {
    if (order === undefined) return;
    const close = () => (latest.current as (() => void) | undefined)?.();
    open.set(order, close);
    const leaveBackRequest = takeBackRequest(close, order);
    document.addEventListener('keydown', hear, true);
    return () => {
      open.delete(order);
      leaveBackRequest();
      if (!open.size) document.removeEventListener('keydown', hear, true);
    };
  }, [order]);
}
