import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import type { MeasuredText, Size, TextMeasuring } from './use-text-layout';

/**
 * The widest times so far. A text that comes on screen has the right room at once: to draw it again would cost as much as
 * the first time.
 */
const known = new Map<string, Size>();
/** That much room too much is seen by nobody. */
const SPARE = 8;

const measures = new WeakMap<Element, () => void>();
let observer: ResizeObserver | undefined;

/** One observer for all texts: there are many, and they come and go quickly. */
function watchSize(text: Element, measure: () => void): () => void {
  observer ??= new ResizeObserver(entries => {
    for (const { target } of entries) measures.get(target)?.();
  });
  measures.set(text, measure);
  observer.observe(text);
  return () => observer?.unobserve(text);
}

/** Measures before the browser paints, so that nothing is seen to move. */
export function useTextLayout({ key, metaKey, firstMeta, gap }: MeasuredText): TextMeasuring {
  const text = useRef<HTMLElement>(null);
  const room = useRef<HTMLElement>(null);
  const time = useRef<HTMLElement>(null);
  const [measured, setMeasured] = useState({ meta: known.get(metaKey) ?? firstMeta, trim: 0 });
  const measure = useSteadyHandler(() => {
    if (!text.current || !time.current) return;
    const { offsetWidth: width, offsetHeight: height } = time.current;
    const isRoomy = measured.meta.width >= width && measured.meta.width <= width + SPARE;
    const meta = isRoomy && measured.meta.height === height ? measured.meta : { width, height };
    if (meta !== measured.meta) known.set(metaKey, meta);
    const trim = lastLineIsEmpty(text.current, room.current) ? Math.max(0, lineHeight(text.current) - height + gap) : 0;
    if (meta !== measured.meta || trim !== measured.trim) setMeasured({ meta, trim });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys stand for all that changes the layout
  useLayoutEffect(measure, [key, metaKey, measure]);
  useLayoutEffect(() => watchSize(text.current!, measure), [measure]);
  return { ...measured, textScale: 1, textProps: refTo(text), roomProps: refTo(room), metaProps: refTo(time) };
}

/** In a browser the parts of the interface are elements. */
const refTo = (ref: RefObject<HTMLElement | null>) => ({ ref }) as object;

/** Whether the last line holds nothing but the room for the time. */
const lastLineIsEmpty = (text: HTMLElement, room: HTMLElement | null) =>
  room !== null && room.offsetLeft < 1 && text.offsetHeight > 1.5 * lineHeight(text);

const lineHeight = (text: HTMLElement) => Number.parseFloat(getComputedStyle(text).lineHeight) || text.offsetHeight;
