import { type ComponentType, lazy, Suspense } from 'react';
import { LookProvider } from '@/ui/theme/look';

// It comes with the whole app: what two pieces loaded on demand share, the bundler would load at everybody's start.
const Page = lazy(async () => ({ default: (await import('../start/whole-app')).GalleryPage! }));

export function galleryPage(): ComponentType | undefined {
  if (!new URLSearchParams(location.search).has('gallery')) return undefined;
  return () => (
    <Suspense>
      <LookProvider>{() => <Page />}</LookProvider>
    </Suspense>
  );
}
