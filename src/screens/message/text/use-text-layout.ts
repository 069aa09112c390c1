import { useRef, useState } from 'react';
import { type LayoutChangeEvent, type TextProps, useWindowDimensions, type ViewProps } from 'react-native';
import { type Box, messageTailTrim, type TextLayout } from './text-tail';

export type Size = Pick<Box, 'width' | 'height'>;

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
  /** All that changes how wide the time is, but for its digits. */
  metaKey: string;
  /** How large the time is taken to be until it was measured. */
  firstMeta: Size;
  gap: number;
};

/** Measures a text and the time that stands at its end. */
export function useTextLayout({ key: content, firstMeta, gap }: MeasuredText): TextMeasuring {
  const { fontScale: textScale } = useWindowDimensions();
  const key = `${textScale} ${content}`;
  const parts = useRef<{ key: string } & Partial<TextLayout>>({ key });
  const [measured, setMeasured] = useState<{ key: string; layout: TextLayout }>();
  const [meta, setMeta] = useState(firstMeta);
  const add = (part: Partial<TextLayout>) => {
    const known = parts.current.key === key ? parts.current : { key };
    const { lines, text, room } = Object.assign(known, part);
    parts.current = known;
    if (lines && text && room) setMeasured({ key, layout: { lines, text, room } });
  };
  const box = ({ nativeEvent }: LayoutChangeEvent) => nativeEvent.layout;
  return {
    meta,
    textScale,
    trim: messageTailTrim(measured?.key === key ? measured.layout : undefined, meta.height, gap),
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
        setMeta(old => (isNear(old.width, width) && isNear(old.height, height) ? old : { width, height }));
      },
    },
  };
}

const isNear = (one: number, other: number) => Math.abs(one - other) < 0.25;
