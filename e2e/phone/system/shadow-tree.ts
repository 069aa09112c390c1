import { shiftOf, topmostAt } from './layers';
import { BARS, type Frame, Layout, SCREEN } from './layout';
import type { ReactInstance } from './react-instance';
import { type Family, type Props, ShadowNode } from './shadow-node';
import type { Texts } from './texts';

const KEYBOARD_HEIGHT = 300;

type EventHandler = (handle: unknown, type: string, payload: object) => void;

const OTHER_PRIORITIES = {
  unstable_DefaultEventPriority: 32,
  unstable_DiscreteEventPriority: 2,
  unstable_ContinuousEventPriority: 8,
  unstable_IdleEventPriority: 268435456,
};

/** The views below React: what it draws, where that lies, and what happens to it. */
export class ShadowTree {
  roots: ShadowNode[] = [];
  private handler: EventHandler = () => {};
  private isLaidOut = true;
  private current = new Map<number, ShadowNode>();
  private priority = OTHER_PRIORITIES.unstable_DefaultEventPriority;

  private layout!: Layout;
  /** Windows above the app, in the order in which they were opened. */
  private windows: ShadowNode[] = [];
  hasKeyboard = false;

  constructor(
    private readonly instance: ReactInstance,
    readonly texts: Texts,
  ) {}

  async prepare(): Promise<void> {
    this.layout = await Layout.load(this.texts);
  }

  install(): void {
    (globalThis as Record<string, unknown>).nativeFabricUIManager = this.binding();
  }

  nodeOf(tag: number): ShadowNode | undefined {
    return this.current.get(tag);
  }

  /** Tells React of something that happened to a view. */
  dispatch(node: ShadowNode, type: string, payload: object, priority = OTHER_PRIORITIES.unstable_DefaultEventPriority) {
    this.instance.turn(() => this.dispatchNow(node, type, payload, priority));
  }

  /** For who is called by none of the app's code. */
  dispatchNow(node: ShadowNode, type: string, payload: object, priority: number) {
    this.instance.guard(() => {
      this.priority = priority;
      try {
        this.handler(node.family.handle, type, { ...payload, target: node.tag });
      } finally {
        this.priority = OTHER_PRIORITIES.unstable_DefaultEventPriority;
      }
    });
  }

  /** Where an element lies in its window. */
  frameOf({ family }: ShadowNode): Frame {
    this.layOut();
    const { width = 0, height = 0 } = family.frame ?? {};
    let [x, y] = [0, 0];
    for (let at = this.current.get(family.tag); at && !isWindow(at); at = at.family.parent) {
      const { frame, parent } = at.family;
      const shift = shiftOf(at);
      const scrolled = parent?.family.scrolled;
      x += (frame?.x ?? 0) + shift.x - (scrolled?.x ?? 0);
      y += (frame?.y ?? 0) + shift.y - (scrolled?.y ?? 0);
    }
    return { x, y, width, height };
  }

  /** What is drawn, from the lowest to the highest. Each fills the screen, also below the system's bars and the keyboard. */
  surfaces(): ShadowNode[] {
    this.layOut();
    return [...this.roots, ...this.windows];
  }

  get keyboardTop(): number {
    return SCREEN.height - (this.hasKeyboard ? KEYBOARD_HEIGHT : 0);
  }

  private windowOf(node: ShadowNode): ShadowNode | undefined {
    let at: ShadowNode | undefined = node;
    while (at && !isWindow(at)) at = at.family.parent;
    return at;
  }

  /** What a finger touches there, in the window in front. */
  touchedAt(x: number, y: number): ShadowNode | undefined {
    return y < this.keyboardTop ? topmostAt(this.surfaces().at(-1)!, x, y) : undefined;
  }

  /** Drags the lists around an element until it can be seen. */
  reveal(node: ShadowNode): void {
    for (let list = node.family.parent; list && !isWindow(list); list = list.family.parent) {
      if (!/ScrollView$/.test(list.name)) continue;
      const [one, shown] = [this.frameOf(node), this.frameOf(list)];
      const bottom = Math.min(shown.y + shown.height, this.keyboardTop);
      const isSeen = one.y >= shown.y && one.y + one.height <= bottom;
      if (isSeen && one.x >= shown.x && one.x + one.width <= shown.x + shown.width) continue;
      const right = middle(one.x, one.width, shown.x, shown.width);
      this.drag(list, right, middle(one.y, one.height, shown.y, bottom - shown.y));
    }
  }

  drag(list: ShadowNode, right: number, down: number): void {
    const { x, y } = list.family.scrolled;
    this.dispatch(list, 'topScrollBeginDrag', this.scrollEvent(list));
    this.scrollTo(list, x + right, y + down);
    this.dispatch(list, 'topScrollEndDrag', this.scrollEvent(list));
  }

  scrollTo(list: ShadowNode, x: number, y: number): void {
    this.layOut();
    const size = list.family.frame ?? { width: 0, height: 0 };
    const content = list.children[0]?.family.frame ?? size;
    const place = {
      x: Math.max(0, Math.min(x, content.width - size.width)),
      y: Math.max(0, Math.min(y, content.height - size.height)),
    };
    const before = list.family.scrolled;
    if (before.x === place.x && before.y === place.y) return;
    list.family.scrolled = place;
    this.dispatch(list, 'topScroll', this.scrollEvent(list));
  }

  scrollEvent(list: ShadowNode) {
    const { frame, scrolled } = list.family;
    const content = list.children[0]?.family.frame;
    return {
      contentOffset: scrolled,
      contentSize: { width: content?.width ?? 0, height: content?.height ?? 0 },
      layoutMeasurement: { width: frame?.width ?? 0, height: frame?.height ?? 0 },
      contentInset: { top: 0, bottom: 0, left: 0, right: 0 },
      velocity: { x: 0, y: 0 },
      zoomScale: 1,
      responderIgnoreScroll: true,
    };
  }

  private show(roots: ShadowNode[]): void {
    this.roots = roots;
    this.isLaidOut = false;
    this.instance.turn(() => this.layOut());
  }

  private layOut(): void {
    if (this.isLaidOut) return;
    this.isLaidOut = true;
    const before = this.current;
    const shown = new Map<number, ShadowNode>();
    const adopt = (node: ShadowNode, parent?: ShadowNode) => {
      node.family.parent = parent;
      shown.set(node.tag, node);
      for (const child of node.children) adopt(child, node);
    };
    for (const root of this.roots) adopt(root);
    const held = [...before.values()].flatMap(heldBy);
    this.current = shown;
    const opened = [...shown.values()].filter(node => isWindow(node) && !before.has(node.tag));
    this.windows = [...this.windows.flatMap(({ tag }) => shown.get(tag) ?? []), ...opened];
    const changed: ShadowNode[] = [];
    this.layout.calculate(this.roots, (node, frame) => {
      const { family } = node;
      const old = before.has(node.tag) ? family.frame : undefined;
      family.frame = frame;
      const isSame =
        old && old.x === frame.x && old.y === frame.y && old.width === frame.width && old.height === frame.height;
      if (!isSame) changed.push(node);
    });
    for (const { list, item, y } of held) {
      const moved = item.family.frame!.y - y;
      if (!moved || !shown.has(list.tag) || !shown.has(item.tag)) continue;
      const { scrolled } = list.family;
      list.family.scrolled = { x: scrolled.x, y: scrolled.y + moved };
      this.dispatch(list, 'topScroll', this.scrollEvent(list));
    }
    for (const node of changed) {
      if (node.props.onLayout) this.dispatch(node, 'topLayout', { layout: node.family.frame! });
      if (node.name === 'RNCSafeAreaProvider') this.tellInsets(node);
    }
    for (const [tag, node] of shown) {
      if (!before.has(tag)) this.appeared(node);
      const { x, y } = node.family.scrolled;
      if (x || y) this.scrollTo(node, x, y);
    }
    if (this.focused && !shown.has(this.focused.tag)) this.focused = undefined;
    // The keyboard belongs to the window in front.
    if (this.focused && opened.length && !opened.some(({ tag }) => tag === this.windowOf(this.focused!)?.tag)) {
      this.showKeyboard(false);
    }
    const isMoved = ({ name, tag }: ShadowNode) => /ScrollView$/.test(name) || tag === this.focused?.tag;
    if (this.focused && changed.some(isMoved)) this.keepInSight(this.focused);
    this.followFocus();
  }

  /**
   * A list that gets the focus, or grows smaller, shows the field that has it, and follows the end of what is written there.
   * It knows nothing of the keyboard.
   */
  private keepInSight({ tag }: ShadowNode): void {
    const field = this.nodeOf(tag);
    let list = field?.family.parent;
    while (list && !isWindow(list) && !/ScrollView$/.test(list.name)) list = list.family.parent;
    if (!field || !list || isWindow(list)) return;
    const [one, seen] = [this.frameOf(field), this.frameOf(list)];
    const below = one.y + one.height - seen.y - seen.height;
    const { x, y } = list.family.scrolled;
    if (below > 0 || one.y < seen.y) this.scrollTo(list, x, y + (below > 0 ? below : one.y - seen.y));
  }

  /** What the system's bars cover of a view. */
  private tellInsets(node: ShadowNode): void {
    const { x, y, width, height } = this.frameOf(node);
    const insets = {
      top: Math.max(0, BARS.top - y),
      bottom: Math.max(0, y + height - SCREEN.height + BARS.bottom),
      left: 0,
      right: 0,
    };
    this.dispatch(node, 'topInsetsChange', { insets, frame: { x, y, width, height } });
  }

  private appeared(node: ShadowNode): void {
    if (node.name === 'ViewManagerAdapter_ExpoCamera') this.dispatch(node, 'topCameraReady', {});
    if (node.name === 'RCTModalHostView') this.dispatch(node, 'topShow', {});
    if (node.name === 'AndroidTextInput' && node.props.autoFocus) this.focus(node);
    if (node.name === 'RCTImageView' && node.props.source) {
      this.dispatch(node, 'topLoadStart', {});
      this.dispatch(node, 'topLoad', { source: { width: 0, height: 0, uri: '' } });
      this.dispatch(node, 'topLoadEnd', {});
    }
  }

  private focused: ShadowNode | undefined;
  private typedInto: number | undefined;

  focus(field: ShadowNode): void {
    if (this.focused?.tag === field.tag) return;
    this.blur();
    this.focused = field;
    this.keepInSight(field);
    this.followFocus();
    this.dispatch(field, 'topFocus', {}, OTHER_PRIORITIES.unstable_DiscreteEventPriority);
  }

  blur(): void {
    const field = this.focused && (this.nodeOf(this.focused.tag) ?? this.focused);
    this.focused = undefined;
    this.followFocus();
    if (!field) return;
    this.dispatch(field, 'topEndEditing', { text: field.family.text ?? '' });
    this.dispatch(field, 'topBlur', {}, OTHER_PRIORITIES.unstable_DiscreteEventPriority);
  }

  /** The keyboard is there while a field has the focus, unless it was put away by hand. */
  private followFocus(): void {
    this.instance.turn(() => {
      if (this.focused?.tag === this.typedInto) return;
      this.typedInto = this.focused?.tag;
      this.showKeyboard(this.focused !== undefined);
    });
  }

  showKeyboard(isShown: boolean): void {
    if (this.hasKeyboard === isShown) return;
    this.hasKeyboard = isShown;
    this.isLaidOut = false;
    const { width } = SCREEN;
    const height = isShown ? KEYBOARD_HEIGHT - BARS.bottom : 0;
    const endCoordinates = { screenX: 0, screenY: this.keyboardTop, width, height };
    this.instance.emit(isShown ? 'keyboardDidShow' : 'keyboardDidHide', {
      endCoordinates,
      duration: 0,
      easing: 'keyboard',
    });
    this.instance.turn(() => this.layOut());
  }

  private command(node: ShadowNode, name: string, values: unknown[]): void {
    const { family } = node;
    if (name === 'focus') this.focus(node);
    if (name === 'blur' && this.focused?.tag === node.tag) this.blur();
    if (name === 'setTextAndSelection') {
      const [edits, text] = values as [number, string | null];
      // A newer edit by hand wins over what React thought the field held.
      if (edits >= family.edits && text !== null) family.text = text;
    }
    if (name === 'scrollTo') this.scrollTo(node, Number(values[0]), Number(values[1]));
    if (name === 'scrollToEnd') this.scrollTo(node, Number.MAX_SAFE_INTEGER, Number.MAX_SAFE_INTEGER);
  }

  private binding() {
    const merged = (old: Props, news: Props | null): Props => {
      const props = { ...old };
      for (const [name, value] of Object.entries(news ?? {})) {
        if (value === null || value === undefined) delete props[name];
        else props[name] = value;
      }
      return props;
    };
    const clone = ({ name, family, props, children }: ShadowNode, news: Props | undefined, next = children) =>
      new ShadowNode(name, family, news ? merged(props, news) : props, [...next]);
    const inTree = (node: ShadowNode) => {
      this.layOut();
      return this.current.has(node.tag);
    };
    return {
      ...OTHER_PRIORITIES,
      unstable_getCurrentEventPriority: () => this.priority,
      createNode(tag: number, name: string, _root: number, props: Props, handle: unknown) {
        const family: Family = { tag, handle, scrolled: { x: 0, y: 0 }, edits: 0 };
        return new ShadowNode(name, family, merged({}, props), []);
      },
      cloneNode: (node: ShadowNode) => clone(node, undefined),
      cloneNodeWithNewChildren: (node: ShadowNode, children: ShadowNode[] = []) => clone(node, undefined, children),
      cloneNodeWithNewProps: (node: ShadowNode, props: Props) => clone(node, props),
      cloneNodeWithNewChildrenAndProps: (node: ShadowNode, ...rest: [Props] | [ShadowNode[], Props]) =>
        rest.length === 1 ? clone(node, rest[0], []) : clone(node, rest[1], rest[0]),
      appendChild: (parent: ShadowNode, child: ShadowNode) => void parent.children.push(child),
      createChildSet: () => [],
      appendChildToSet: (set: ShadowNode[], child: ShadowNode) => void set.push(child),
      completeRoot: (_root: number, set: ShadowNode[]) => this.show(set),
      registerEventHandler: (handler: EventHandler) => {
        this.handler = handler;
      },
      setIsJSResponder: () => {},
      setNativeProps: (node: ShadowNode, props: Props) => {
        const shown = this.nodeOf(node.tag) ?? node;
        for (const [name, value] of Object.entries(props)) shown.props[name] = value;
        if ('text' in props) shown.family.text = String(props.text ?? '');
      },
      dispatchCommand: (node: ShadowNode, name: string, values: unknown[]) =>
        this.command(this.nodeOf(node.tag) ?? node, name, values),
      sendAccessibilityEvent: () => {},
      configureNextLayoutAnimation: (_config: object, end: () => void) => this.instance.turn(() => end?.()),
      findShadowNodeByTag_DEPRECATED: (tag: number) => this.nodeOf(tag) ?? null,
      findNodeAtPoint: (_node: ShadowNode, _x: number, _y: number, found: (handle: unknown) => void) => found(null),
      measure: (node: ShadowNode, tell: (...values: number[]) => void) => {
        if (!inTree(node)) return tell(0, 0, 0, 0, 0, 0);
        const { x, y, width, height } = this.frameOf(node);
        tell(node.family.frame?.x ?? 0, node.family.frame?.y ?? 0, width, height, x, y);
      },
      measureInWindow: (node: ShadowNode, tell: (...values: number[]) => void) => {
        if (!inTree(node)) return tell(0, 0, 0, 0);
        const { x, y, width, height } = this.frameOf(node);
        // The app begins at the screen's edge, but Android counts here from below the status bar.
        tell(x, y - (this.windowOf(node) ? 0 : BARS.top), width, height);
      },
      measureLayout: (node: ShadowNode, other: ShadowNode, fail: () => void, tell: (...values: number[]) => void) => {
        if (!inTree(node) || !inTree(other)) return fail();
        const [one, base] = [this.frameOf(node), this.frameOf(other)];
        tell(one.x - base.x, one.y - base.y, one.width, one.height);
      },
      getRelativeLayoutMetrics: (node: ShadowNode, other: ShadowNode) => {
        const [one, base] = [this.frameOf(node), this.frameOf(other)];
        return { left: one.x - base.x, top: one.y - base.y, width: one.width, height: one.height };
      },
      getBoundingClientRect: (node: ShadowNode) => {
        if (!inTree(node)) return undefined;
        const { x, y, width, height } = this.frameOf(node);
        return [x, y, width, height];
      },
      // As a browser counts: 16 if the other one lies inside, 8 if it lies around.
      compareDocumentPosition: (node: ShadowNode, other: ShadowNode) =>
        isInside(other, node) ? 20 : isInside(node, other) ? 10 : 4,
    };
  }
}

/** What a list keeps in its place while others come above it. */
function heldBy(list: ShadowNode) {
  const { minIndexForVisible } = (list.props.maintainVisibleContentPosition ?? {}) as { minIndexForVisible?: number };
  if (minIndexForVisible === undefined) return [];
  const items = list.children[0]?.children.slice(minIndexForVisible) ?? [];
  const isBelow = ({ family: { frame } }: ShadowNode) => frame && frame.y + frame.height > list.family.scrolled.y;
  const item = items.find(isBelow) ?? items.at(-1);
  return item?.family.frame ? [{ list, item, y: item.family.frame.y }] : [];
}

function isInside({ family }: ShadowNode, outer: ShadowNode): boolean {
  return family.parent !== undefined && (family.parent.tag === outer.tag || isInside(family.parent, outer));
}

const isWindow = ({ name }: ShadowNode) => name === 'RCTModalHostView';

/** How far something must go to be in the middle. */
const middle = (start: number, size: number, outerStart: number, outerSize: number) =>
  start + size / 2 - outerStart - outerSize / 2;
