import type { ReactNode } from 'react';

/** Something to look at: a part of the kit in its states, a card, a bubble. */
export type GalleryEntry = { title: string; draw: () => ReactNode };

// Every file of the folder `entries` is one: it exports `entry`.
const files = require.context<{ entry: GalleryEntry }>('./entries', false, /\.tsx$/);

/** By the name of the file, which is also the name in the address. */
export const entries: ReadonlyMap<string, GalleryEntry> = new Map(
  files.keys().map(key => [key.replace(/^\.\/|\.tsx$/g, ''), files(key).entry]),
);
