import { useRef, useState } from 'react';
import { type LayoutChangeEvent, type TextProps, useWindowDimensions, type ViewProps } from 'react-native';
import { messageTailTrim, type TextLayout } from './text-tail';
import { type Size, useTimeSize } from './time-size';

/** What the text, the room at its end and the time must be given, so that they can be measured. */
export type TextMeasuring = {
  /** Of the time. */
  meta: Size;
  /** How much lower the text may be, because the time needs less than its last line. */
  trim: number;
  /** How much the system enlarges texts. */
  textScale: number;
  textProps: TextProps;
  roomProps: ViewProps;
  metaProps: ViewProps;
};

export type MeasuredText = {
  /** All that changes the layout of the text. */
  key: string;
  /** All that changes how large the time is. */
  metaKey: string;
  /** How large the time is taken to be until it was measured. */
  firstMeta: Size;
  gap: number;
};

/** Measures a text and the time that stands at its end. */
export function useTextLayout({ key: content, metaKey, firstMeta, gap }: MeasuredText): TextMeasuring {
  const { fontScale: textScale } = useWindowDimensions();
  const key = `${textScale} ${content}`;
  const parts = useRef<{ key: string } & Partial<TextLayout>>({ key });
  const [measured, setMeasured] = useState<{ key: string; layout: TextLayout }>();
  const [meta, learn] = useTimeSize(`${textScale} ${metaKey}`, firstMeta);
  const trimOf = (layout?: TextLayout) => messageTailTrim(layout, meta.height, gap);
  const trim = trimOf(measured?.key === key ? measured.layout : undefined);
  const add = (part: Partial<TextLayout>) => {
    const known = parts.current.key === key ? parts.current : { key };
    const { lines, text, room } = Object.assign(known, part);
    parts.current = known;
    if (!lines || !text || !room) return;
    const layout = { lines, text, room };
    // Most texts are right as they are, and needn't be drawn again.
    if (trimOf(layout) !== trim) setMeasured({ key, layout });
  };
  const box = ({ nativeEvent }: LayoutChangeEvent) => nativeEvent.layout;
  return {
    meta,
    textScale,
    trim,
    textProps: {
      onLayout: event => add({ text: box(event) }),
      onTextLayout: ({ nativeEvent }) =>
        // The room is drawn as an object replacement character.
        add({ lines: nativeEvent.lines.map(line => ({ ...line, isTail: /^[\s\ufffc]*\ufffc\s*$/.test(line.text) })) }),
    },
    roomProps: { onLayout: event => add({ room: box(event) }) },
    metaProps: { onLayout: event => learn(() => box(event)) },
  };
}
