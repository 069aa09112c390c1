import { type ReactNode, useEffect, useLayoutEffect, useState } from 'react';
import { mediaViewerCount } from '@/ui/kit/windows/chat-cover';
import { openSurface, type Surface } from './surfaces';
import { TutorialRuntime } from './tutorial-runtime';

type TutorialSurfaceProps = { context: Surface['context']; active?: boolean; children?: ReactNode };

/** While active, hints show in here and nowhere below. */
export function TutorialSurface({ context, active = true, children }: TutorialSurfaceProps) {
  const [surface, setSurface] = useState<Surface>();
  useLayoutEffect(() => {
    if (!active) return;
    const own = { context, covers: Number.POSITIVE_INFINITY };
    setSurface(own);
    const close = openSurface(own);
    return () => {
      close();
      setSurface(undefined);
    };
  }, [context, active]);
  useEffect(() => {
    // By now the window around it counts as well, whichever of the two was there first.
    if (surface) surface.covers = mediaViewerCount();
  }, [surface]);
  return (
    <>
      {children}
      {surface && <TutorialRuntime surface={surface} />}
    </>
  );
}
