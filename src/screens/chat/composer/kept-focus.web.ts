/*
 * Keeps a mouse press from moving the focus, unless it lands in a text area.
 */
import type { MouseEvent } from 'react';

export const keptFocus: object | undefined = {
  onMouseDown(event: MouseEvent) {
    if (!(event.target instanceof HTMLTextAreaElement)) event.preventDefault();
  },
};
