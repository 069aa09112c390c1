import { useLayoutEffect, useRef } from 'react';
import { elementOf } from './video-player.web';
import type { VideoViewProps } from './video-view';

export const CONTROLS_FILL_SCREEN = true;

export function VideoView({ player, fit, hasControls = false }: VideoViewProps) {
  const place = useRef<HTMLDivElement>(null);
  const element = elementOf(player);
  useLayoutEffect(() => {
    place.current!.append(element);
    return () => element.remove();
  }, [element]);
  useLayoutEffect(() => {
    element.controls = hasControls;
    Object.assign(element.style, { display: 'block', width: '100%', height: '100%', objectFit: fit });
  }, [element, fit, hasControls]);
  return (
    <div ref={place} style={{ position: 'absolute', inset: 0, pointerEvents: hasControls ? undefined : 'none' }} />
  );
}
