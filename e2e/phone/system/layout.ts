import { loadYoga, type Node as YogaNode } from 'yoga-layout/load';
import type { ShadowNode } from './shadow-tree';

export type Frame = { x: number; y: number; width: number; height: number };
type Style = Record<string, unknown>;
type Yoga = Awaited<ReturnType<typeof loadYoga>>;
type Length = number | 'auto' | `${number}%`;

/** The phone's screen, in points. */
export const SCREEN = { width: 412, height: 915 };

const isText = ({ name }: ShadowNode) => name === 'RCTText';

/** Lays a tree out as React Native does, but for its texts: their size is guessed from the number of characters. */
export class Layout {
  private constructor(private readonly yoga: Yoga) {}

  static async load(): Promise<Layout> {
    return new Layout(await loadYoga());
  }

  /** `place` gets each node with its frame inside its parent. */
  calculate(roots: readonly ShadowNode[], place: (node: ShadowNode, frame: Frame) => void): void {
    const { yoga } = this;
    const root = yoga.Node.create();
    root.setWidth(SCREEN.width);
    root.setHeight(SCREEN.height);
    const built: [ShadowNode, YogaNode][] = [];
    for (const node of roots) root.insertChild(this.build(node, built), root.getChildCount());
    root.calculateLayout(SCREEN.width, SCREEN.height, yoga.DIRECTION_LTR);
    for (const [node, box] of built) {
      const { left, top, width, height } = box.getComputedLayout();
      place(node, { x: left, y: top, width, height });
    }
    root.freeRecursive();
  }

  private build(node: ShadowNode, built: [ShadowNode, YogaNode][]): YogaNode {
    const { yoga } = this;
    const box = yoga.Node.create();
    built.push([node, box]);
    applyStyle(yoga, box, node.props);
    if (node.name === 'RCTModalHostView') {
      box.setPositionType(yoga.POSITION_TYPE_ABSOLUTE);
      box.setWidth(SCREEN.width);
      box.setHeight(SCREEN.height);
    }
    if (isText(node) || node.name === 'AndroidTextInput') {
      box.setMeasureFunc((width, mode) => {
        const size = sizeOfText(node);
        const widest = mode === yoga.MEASURE_MODE_UNDEFINED ? Number.POSITIVE_INFINITY : width;
        const lines = Math.max(1, Math.ceil(size.width / Math.max(1, widest)));
        return {
          width: mode === yoga.MEASURE_MODE_EXACTLY ? width : Math.min(size.width, widest),
          height: Math.min(lines, size.mostLines) * size.lineHeight,
        };
      });
      return box;
    }
    for (const child of node.children) {
      if (child.name !== 'RCTRawText') box.insertChild(this.build(child, built), box.getChildCount());
    }
    return box;
  }
}

function sizeOfText(node: ShadowNode) {
  const { fontSize, lineHeight, numberOfLines } = node.props as Record<string, number | undefined>;
  const size = fontSize ?? 14;
  const text = node.name === 'AndroidTextInput' ? String(node.family.text ?? node.props.text ?? '') : node.text();
  return {
    width: Math.ceil(text.length * size * 0.55),
    lineHeight: lineHeight || Math.ceil(size * 1.2),
    mostLines: numberOfLines || Number.POSITIVE_INFINITY,
  };
}

function applyStyle(yoga: Yoga, box: YogaNode, style: Style): void {
  const length = (name: string) => {
    const value = style[name];
    return typeof value === 'number' || (typeof value === 'string' && /^(auto|-?[\d.]+%)$/.test(value))
      ? (value as Length)
      : undefined;
  };
  const plain = (name: string) => {
    const value = length(name);
    return value === 'auto' ? undefined : value;
  };
  const number = (name: string) => (typeof style[name] === 'number' ? (style[name] as number) : undefined);
  const one = <Value>(name: string, values: Record<string, Value>, set: (value: Value) => void) => {
    const value = values[String(style[name])];
    if (value !== undefined) set(value);
  };

  box.setWidth(length('width'));
  box.setHeight(length('height'));
  box.setMinWidth(plain('minWidth'));
  box.setMinHeight(plain('minHeight'));
  box.setMaxWidth(plain('maxWidth'));
  box.setMaxHeight(plain('maxHeight'));
  if (number('flex') !== undefined) box.setFlex(number('flex'));
  if (number('flexGrow') !== undefined) box.setFlexGrow(number('flexGrow'));
  if (number('flexShrink') !== undefined) box.setFlexShrink(number('flexShrink'));
  if (length('flexBasis') !== undefined) box.setFlexBasis(length('flexBasis'));
  if (number('aspectRatio')) box.setAspectRatio(number('aspectRatio'));

  one(
    'flexDirection',
    {
      row: yoga.FLEX_DIRECTION_ROW,
      column: yoga.FLEX_DIRECTION_COLUMN,
      'row-reverse': yoga.FLEX_DIRECTION_ROW_REVERSE,
      'column-reverse': yoga.FLEX_DIRECTION_COLUMN_REVERSE,
    },
    value => box.setFlexDirection(value),
  );
  one('flexWrap', { wrap: yoga.WRAP_WRAP, nowrap: yoga.WRAP_NO_WRAP, 'wrap-reverse': yoga.WRAP_WRAP_REVERSE }, value =>
    box.setFlexWrap(value),
  );
  one(
    'justifyContent',
    {
      'flex-start': yoga.JUSTIFY_FLEX_START,
      'flex-end': yoga.JUSTIFY_FLEX_END,
      center: yoga.JUSTIFY_CENTER,
      'space-between': yoga.JUSTIFY_SPACE_BETWEEN,
      'space-around': yoga.JUSTIFY_SPACE_AROUND,
      'space-evenly': yoga.JUSTIFY_SPACE_EVENLY,
    },
    value => box.setJustifyContent(value),
  );
  const aligns = {
    auto: yoga.ALIGN_AUTO,
    'flex-start': yoga.ALIGN_FLEX_START,
    'flex-end': yoga.ALIGN_FLEX_END,
    center: yoga.ALIGN_CENTER,
    stretch: yoga.ALIGN_STRETCH,
    baseline: yoga.ALIGN_BASELINE,
    'space-between': yoga.ALIGN_SPACE_BETWEEN,
    'space-around': yoga.ALIGN_SPACE_AROUND,
  };
  one('alignItems', aligns, value => box.setAlignItems(value));
  one('alignSelf', aligns, value => box.setAlignSelf(value));
  one('alignContent', aligns, value => box.setAlignContent(value));
  one('position', { absolute: yoga.POSITION_TYPE_ABSOLUTE, relative: yoga.POSITION_TYPE_RELATIVE }, value =>
    box.setPositionType(value),
  );
  one('display', { none: yoga.DISPLAY_NONE, flex: yoga.DISPLAY_FLEX }, value => box.setDisplay(value));
  one('overflow', { hidden: yoga.OVERFLOW_HIDDEN, scroll: yoga.OVERFLOW_SCROLL }, value => box.setOverflow(value));

  const edges: [name: string, edge: Parameters<YogaNode['setMargin']>[0]][] = [
    ['', yoga.EDGE_ALL],
    ['Horizontal', yoga.EDGE_HORIZONTAL],
    ['Vertical', yoga.EDGE_VERTICAL],
    ['Top', yoga.EDGE_TOP],
    ['Bottom', yoga.EDGE_BOTTOM],
    ['Left', yoga.EDGE_LEFT],
    ['Right', yoga.EDGE_RIGHT],
    ['Start', yoga.EDGE_START],
    ['End', yoga.EDGE_END],
  ];
  for (const [name, edge] of edges) {
    if (length(`margin${name}`) !== undefined) box.setMargin(edge, length(`margin${name}`));
    if (plain(`padding${name}`) !== undefined) box.setPadding(edge, plain(`padding${name}`));
    if (number(`border${name}Width`) !== undefined) box.setBorder(edge, number(`border${name}Width`));
    const place = name ? name.toLowerCase() : 'inset';
    if (plain(place) !== undefined) box.setPosition(edge, plain(place));
  }
  for (const [name, gutter] of [
    ['gap', yoga.GUTTER_ALL],
    ['rowGap', yoga.GUTTER_ROW],
    ['columnGap', yoga.GUTTER_COLUMN],
  ] as const) {
    if (number(name) !== undefined) box.setGap(gutter, number(name));
  }
}
