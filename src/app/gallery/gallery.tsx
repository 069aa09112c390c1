import type { ComponentType } from 'react';

/** The gallery instead of the app, where the address asks for it. Only the browser build has one. */
export function galleryPage(): ComponentType | undefined {
  return undefined;
}
