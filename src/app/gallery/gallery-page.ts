import type { ComponentType } from 'react';

/** Only the browser build has a gallery. */
export const GalleryPage: ComponentType | undefined = undefined;
