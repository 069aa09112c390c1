import { type ComponentType, lazy, Suspense } from 'react';

// Loaded on demand: people who use the app never fetch it.
const Page = lazy(async () => ({ default: (await import('./page')).GalleryPage }));

export function galleryPage(): ComponentType | undefined {
  if (!new URLSearchParams(location.search).has('gallery')) return undefined;
  return () => (
    <Suspense>
      <Page />
    </Suspense>
  );
}
