import { type Frame, Layout, SCREEN } from './layout';

/** The app draws below it, but Android begins to count the window's points under it. Windows above the app have none. */
const STATUS_BAR = 24;

type Props = Record<string, unknown>;
type EventHandler = (handle: unknown, type: string, payload: object) => void;

/** What all versions of one element share. */
type Family = {
  readonly tag: number;
  readonly handle: unknown;
  /** How far a list is scrolled, and what a field holds: the views keep that, not React. */
  scrolled: { x: number; y: number };
  text?: string;
  edits: number;
  frame?: Frame;
  parent?: ShadowNode;
};

/** One element of the screen as React has described it. It never changes: news make a new one. */
export class ShadowNode {
  constructor(
    readonly name: string,
    readonly family: Family,
    readonly props: Props,
    readonly children: ShadowNode[],
  ) {}

  get tag(): number {
    return this.family.tag;
  }

  /** What people read in it. */
  text(): string {
    if (this.name === 'RCTRawText') return String(this.props.text ?? '');
    return this.children.map(child => child.text()).join('');
  }

  *all(): Generator<ShadowNode> {
    yield this;
    for (const child of this.children) yield* child.all();
  }
}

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
  private readonly watchers = new Set<() => void>();
  private priority = OTHER_PRIORITIES.unstable_DefaultEventPriority;

  private layout!: Layout;

  /** `turn` runs something in a turn of the JavaScript thread. */
  constructor(private readonly turn: (run: () => void) => void) {}

  async prepare(): Promise<void> {
    this.layout = await Layout.load();
  }

  install(): void {
    (globalThis as Record<string, unknown>).nativeFabricUIManager = this.binding();
  }

  /** Called after each change of what is shown. Gives back the function that ends it. */
  watch(listener: () => void): () => void {
    this.watchers.add(listener);
    return () => this.watchers.delete(listener);
  }

  *all(): Generator<ShadowNode> {
    for (const root of this.roots) yield* root.all();
  }

  nodeOf(tag: number): ShadowNode | undefined {
    return this.current.get(tag);
  }

  /** Tells React of something that happened to a view. */
  dispatch(node: ShadowNode, type: string, payload: object, priority = OTHER_PRIORITIES.unstable_DefaultEventPriority) {
    this.turn(() => {
      this.priority = priority;
      try {
        this.handler(node.family.handle, type, { ...payload, target: node.tag });
      } finally {
        this.priority = OTHER_PRIORITIES.unstable_DefaultEventPriority;
      }
    });
  }

  /** Where an element lies on the screen. */
  frameOf({ family }: ShadowNode): Frame {
    this.layOut();
    const { width = 0, height = 0 } = family.frame ?? {};
    let { x = 0, y = 0 } = family.frame ?? {};
    for (let above = family.parent; above; above = above.family.parent) {
      const { frame, scrolled } = above.family;
      x += (frame?.x ?? 0) - scrolled.x;
      y += (frame?.y ?? 0) - scrolled.y;
    }
    return { x, y, width, height };
  }

  private isInWindowOfItsOwn(node: ShadowNode): boolean {
    for (let at: ShadowNode | undefined = node; at; at = at.family.parent) {
      if (at.name === 'RCTModalHostView') return true;
    }
    return false;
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
    this.turn(() => {
      this.layOut();
      for (const listener of [...this.watchers]) listener();
    });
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
    this.current = shown;
    this.layout.calculate(this.roots, (node, frame) => {
      const { family, props } = node;
      const old = before.has(node.tag) ? family.frame : undefined;
      family.frame = frame;
      const isSame =
        old && old.x === frame.x && old.y === frame.y && old.width === frame.width && old.height === frame.height;
      if (isSame) return;
      if (props.onLayout) this.dispatch(node, 'topLayout', { layout: frame });
    });
    for (const [tag, node] of shown) {
      if (!before.has(tag)) this.appeared(node);
    }
  }

  private appeared(node: ShadowNode): void {
    if (node.name === 'RNCSafeAreaProvider') {
      this.dispatch(node, 'topInsetsChange', {
        insets: { top: 24, right: 0, bottom: 16, left: 0 },
        frame: { x: 0, y: 0, ...SCREEN },
      });
    }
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

  focus(field: ShadowNode): void {
    if (this.focused?.tag === field.tag) return;
    this.blur();
    this.focused = field;
    this.dispatch(field, 'topFocus', {}, OTHER_PRIORITIES.unstable_DiscreteEventPriority);
  }

  blur(): void {
    const field = this.focused && (this.nodeOf(this.focused.tag) ?? this.focused);
    this.focused = undefined;
    if (!field) return;
    this.dispatch(field, 'topEndEditing', { text: field.family.text ?? '' });
    this.dispatch(field, 'topBlur', {}, OTHER_PRIORITIES.unstable_DiscreteEventPriority);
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
      configureNextLayoutAnimation: (_config: object, end: () => void) => this.turn(() => end?.()),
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
        tell(x, y - (this.isInWindowOfItsOwn(node) ? 0 : STATUS_BAR), width, height);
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
      compareDocumentPosition: () => 0,
    };
  }
}
