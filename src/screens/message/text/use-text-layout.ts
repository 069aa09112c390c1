import { useRef, useState } from 'react';
import type { LayoutChangeEvent, TextProps, ViewProps } from 'react-native';
import type { Box, TextLayout } from './text-tail';

/** What the text, the room at its end and the time must be given, so that they can be measured. */
export type TextMeasuring = {
  layout?: TextLayout;
  /** Of the time; undefined before it was measured. */
  meta?: Pick<Box, 'width' | 'height'>;
  textProps: TextProps;
  roomProps: ViewProps;
  metaProps: ViewProps;
};

/** Measures a text and the time that stands at its end. Another `key` makes what was measured worthless. */
export function useTextLayout(key: string): TextMeasuring {
  const parts = useRef<{ key: string } & Partial<TextLayout>>({ key });
  const [measured, setMeasured] = useState<{ key: string; layout: TextLayout }>();
  const [meta, setMeta] = useState<Pick<Box, 'width' | 'height'>>();
  const add = (part: Partial<TextLayout>) => {
    const known = parts.current.key === key ? parts.current : { key };
    const { lines, text, room } = Object.assign(known, part);
    parts.current = known;
    if (lines && text && room) setMeasured({ key, layout: { lines, text, room } });
  };
  const box = ({ nativeEvent }: LayoutChangeEvent) => nativeEvent.layout;
  return {
    layout: measured?.key === key ? measured.layout : undefined,
    meta,
    textProps: {
      onLayout: event => add({ text: box(event) }),
      onTextLayout: ({ nativeEvent }) =>
        // The room is drawn as an object replacement character.
        add({ lines: nativeEvent.lines.map(line => ({ ...line, isTail: /^[\s\ufffc]*\ufffc\s*$/.test(line.text) })) }),
    },
    roomProps: { onLayout: event => add({ room: box(event) }) },
    metaProps: {
      onLayout: event => {
        const { width, height } = box(event);
        setMeta(old => (old && isNear(old.width, width) && isNear(old.height, height) ? old : { width, height }));
      },
    },
  };
}

const isNear = (one: number, other: number) => Math.abs(one - other) < 0.25;
