import { workerData } from 'node:worker_threads';
import { loadYoga, type Config as YogaConfig, type Node as YogaNode } from 'yoga-layout/load';
import type { PhoneData } from './main';
import type { ShadowNode } from './shadow-node';
import { DENSITY, type Texts } from './texts';

export type Frame = { x: number; y: number; width: number; height: number };
type Style = Record<string, unknown>;
type Yoga = Awaited<ReturnType<typeof loadYoga>>;
type Length = number | 'auto' | `${number}%`;

/** The phone's screen, in points. */
export const SCREEN = (workerData as PhoneData).screen;

/** What the system's bars cover of it. */
export const BARS = { top: 24, bottom: 16 };

/** What Android puts around the text of a field that doesn't say it itself. */
const FIELD_PADDING = { Top: 10, Bottom: 11, Left: 4, Right: 4 };

const SWITCH = { width: 47, height: 27 };

const isText = ({ name }: ShadowNode) => name === 'RCTText' || name === 'AndroidTextInput';

/** Lays a tree out as React Native does. */
export class Layout {
  private constructor(
    private readonly yoga: Yoga,
    private readonly config: YogaConfig,
    private readonly texts: Texts,
  ) {}

  static async load(texts: Texts): Promise<Layout> {
    const yoga = await loadYoga();
    const config = yoga.Config.create();
    config.setPointScaleFactor(DENSITY);
    config.setErrata(yoga.ERRATA_ALL);
    return new Layout(yoga, config, texts);
  }

  /**
   * `place` gets each node with its frame inside its parent. Windows fill the screen, whatever they ask for: the project
   * that Expo makes has `edgeToEdgeEnabled`.
   */
  calculate(roots: readonly ShadowNode[], place: (node: ShadowNode, frame: Frame) => void): void {
    const { yoga } = this;
    const layOut = (nodes: readonly ShadowNode[]) => {
      const root = yoga.Node.create(this.config);
      root.setWidth(SCREEN.width);
      root.setHeight(SCREEN.height);
      const built: [ShadowNode, YogaNode][] = [];
      for (const node of nodes) root.insertChild(this.build(node, built), root.getChildCount());
      root.calculateLayout(SCREEN.width, SCREEN.height, yoga.DIRECTION_LTR);
      for (const [node, box] of built) {
        if (node.name === 'RCTModalHostView') {
          place(node, { x: 0, y: 0, ...SCREEN });
          layOut(node.children);
        } else {
          const { left, top, width, height } = box.getComputedLayout();
          place(node, { x: left, y: top, width, height });
          if (isText(node)) node.family.inner = this.innerFrame(box);
        }
      }
      root.freeRecursive();
    };
    layOut(roots);
  }

  private innerFrame(box: YogaNode): Frame {
    const { yoga } = this;
    const edges = [yoga.EDGE_LEFT, yoga.EDGE_TOP, yoga.EDGE_RIGHT, yoga.EDGE_BOTTOM];
    const [x, y, right, bottom] = edges.map(
      edge => box.getComputedPadding(edge) + box.getComputedBorder(edge),
    ) as number[];
    const { width, height } = box.getComputedLayout();
    return { x: x!, y: y!, width: width - x! - right!, height: height - y! - bottom! };
  }

  private build(node: ShadowNode, built: [ShadowNode, YogaNode][]): YogaNode {
    const { yoga } = this;
    const box = yoga.Node.create(this.config);
    built.push([node, box]);
    applyStyle(yoga, box, node.props);
    const isField = node.name === 'AndroidTextInput';
    if (isField) {
      for (const [side, padding] of Object.entries(FIELD_PADDING)) {
        const names = ['', side, /Top|Bottom/.test(side) ? 'Vertical' : 'Horizontal'];
        if (names.every(name => node.props[`padding${name}`] === undefined)) {
          box.setPadding(yoga[`EDGE_${side.toUpperCase() as 'TOP'}`], padding);
        }
      }
    }
    if (isText(node)) {
      box.setMeasureFunc((width, mode, height, heightMode) => {
        const widest = mode === yoga.MEASURE_MODE_UNDEFINED ? Number.POSITIVE_INFINITY : width;
        const text = this.texts.set(node, isField && !node.props.multiline ? Number.POSITIVE_INFINITY : widest);
        return {
          width: mode === yoga.MEASURE_MODE_EXACTLY ? width : Math.min(text.width, widest),
          height: heightMode === yoga.MEASURE_MODE_UNDEFINED ? text.height : Math.min(text.height, height),
        };
      });
    } else if (node.name === 'AndroidSwitch') {
      box.setMeasureFunc(() => SWITCH);
    } else if (node.name !== 'RCTModalHostView') {
      for (const child of node.children) box.insertChild(this.build(child, built), box.getChildCount());
    }
    return box;
  }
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
