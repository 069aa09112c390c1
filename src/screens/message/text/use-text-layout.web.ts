import { type RefCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { View } from 'react-native';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import type { Box, TextLayout } from './text-tail';
import type { TextMeasuring } from './use-text-layout';

type Measured = { layout: TextLayout; meta: Pick<Box, 'width' | 'height'> };

/** Measures before the browser paints, so that nothing is seen to move. */
export function useTextLayout(key: string): TextMeasuring {
  const text = useRef<HTMLElement>(null);
  const room = useRef<HTMLElement>(null);
  const meta = useRef<HTMLElement>(null);
  const [measured, setMeasured] = useState<Measured>();
  const measure = useSteadyHandler(() => {
    if (!text.current || !meta.current) return;
    const next = {
      layout: measureText(text.current, room.current),
      meta: { width: meta.current.offsetWidth, height: meta.current.offsetHeight },
    };
    setMeasured(old => (JSON.stringify(old) === JSON.stringify(next) ? old : next));
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that changes the layout
  useLayoutEffect(measure, [key, measure]);
  useEffect(() => {
    const observer = new ResizeObserver(measure);
    for (const part of [text.current, meta.current]) if (part) observer.observe(part);
    return () => observer.disconnect();
  }, [measure]);
  return {
    ...measured,
    textProps: refTo(text),
    roomProps: refTo(room),
    metaProps: refTo(meta),
  };
}

function refTo(target: { current: HTMLElement | null }) {
  const ref: RefCallback<View> = part => {
    target.current = part as unknown as HTMLElement | null;
  };
  return { ref } as object;
}

function measureText(text: HTMLElement, room: HTMLElement | null): TextLayout {
  const outer = text.getBoundingClientRect();
  // A chat that slides or grows is measured as it rests.
  const scale = outer.width ? text.offsetWidth / outer.width : 1;
  const inside = (rectangle: DOMRect): Box => ({
    x: (rectangle.x - outer.x) * scale,
    y: (rectangle.y - outer.y) * scale,
    width: rectangle.width * scale,
    height: rectangle.height * scale,
  });
  const tail = room ? inside(room.getBoundingClientRect()) : { x: 0, y: 0, width: 0, height: 0 };
  const words = document.createRange();
  words.setStart(text, 0);
  if (room) words.setEndBefore(room);
  else words.setEndAfter(text.lastChild ?? text);
  const lineHeight = Number.parseFloat(getComputedStyle(text).lineHeight) || tail.height;
  const count = Math.max(1, Math.round(text.offsetHeight / lineHeight));
  const lines = Array.from({ length: count }, (_, index) => ({
    x: 0,
    y: index * lineHeight,
    width: 0,
    height: lineHeight,
    isTail: index === count - 1,
  }));
  for (const rectangle of words.getClientRects()) {
    const { x, y, width, height } = inside(rectangle);
    const line = lines[Math.min(count - 1, Math.max(0, Math.floor((y + height / 2) / lineHeight)))]!;
    line.width = Math.max(line.width, x + width);
    if (width > 0) line.isTail = false;
  }
  return { lines, text: { width: text.offsetWidth, height: text.offsetHeight }, room: tail };
}
