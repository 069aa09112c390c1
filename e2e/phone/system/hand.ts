import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { SCREEN } from './layout';
import type { ShadowNode } from './shadow-node';
import type { ShadowTree } from './shadow-tree';
import { DENSITY } from './texts';

/**
 * What something on the screen is called, and what it is: a button, a tab, a field. What isn't said may be anything. Of several
 * the last is meant, or that at `place`.
 */
export type Target = { role?: string; name?: string | RegExp; text?: string | RegExp; place?: number };

const DISCRETE = 2;
const A_PIXEL = 1 / DENSITY;

/** Looks at the screen and touches it, as a person with a screen reader would: by roles, names and texts. */
export class Hand {
  constructor(private readonly tree: ShadowTree) {}

  find(target: Target): ShadowNode | undefined {
    return this.findAll(target).at(target.place ?? -1);
  }

  findAll({ role, name, text }: Target): ShadowNode[] {
    const matches = (wanted: string | RegExp | undefined, found: string) =>
      wanted === undefined || (typeof wanted === 'string' ? found === wanted : wanted.test(found));
    const found: ShadowNode[] = [];
    const visit = (node: ShadowNode) => {
      if (node.props.display === 'none' || node.props.importantForAccessibility === 'no-hide-descendants') return;
      const isText = node.name === 'RCTText';
      const own = roleOf(node);
      const fits = text !== undefined ? isText && matches(text, node.text()) : role ? own === role : own !== undefined;
      if (fits && matches(name, nameOf(node))) found.push(node);
      for (const child of node.children) visit(child);
    };
    for (const root of this.tree.roots) visit(root);
    return found;
  }

  /** Whether it would take a touch or a text now. */
  isReady({ props }: ShadowNode): boolean {
    const { disabled } = (props.accessibilityState ?? {}) as { disabled?: boolean };
    return !disabled && props.editable !== false;
  }

  /** A finger goes down on it and up again, `holdMs` later. False while something else lies there. */
  async press(node: ShadowNode, holdMs = 40): Promise<boolean> {
    // A part of a text lies somewhere in it.
    const area = node.name === 'RCTVirtualText' ? around(node, ({ name }) => name === 'RCTText')! : node;
    this.tree.reveal(area);
    const { x, y, width, height } = this.tree.frameOf(area);
    // Where a text begins there are letters; its middle may be the room of something else.
    const pageX = x + (area.name === 'RCTText' ? Math.min(width, height) : width) / 2;
    const pageY = y + height / 2;
    const found = this.tree.touchedAt(pageX, pageY);
    const touched = found && around(found, ({ tag }) => tag === area.tag) && (area === node ? found : node);
    if (!touched) {
      // Nobody presses through the keyboard.
      this.tree.showKeyboard(false);
      return false;
    }
    if (node.name === 'AndroidSwitch') {
      this.tree.dispatch(node, 'topChange', { value: !node.props.on }, DISCRETE);
      return true;
    }
    const place = this.tree.frameOf(found!);
    const touch = {
      identifier: 0,
      target: touched.tag,
      pageX,
      pageY,
      locationX: pageX - place.x,
      locationY: pageY - place.y,
      force: 1,
    };
    const eventOf = (isDown: boolean) => {
      const now = { ...touch, timestamp: performance.now() };
      return {
        ...now,
        touches: isDown ? [now] : [],
        targetTouches: isDown ? [now] : [],
        changedTouches: [now],
      };
    };
    this.tree.dispatch(touched, 'topTouchStart', eventOf(true), DISCRETE);
    // What the thread does first may take longer than the touch: the finger would be up before it was down.
    await nextTurn();
    // By the app's clock, as it tells by that a long press from a short one.
    await new Promise(resolve => setTimeout(resolve, holdMs));
    // Later, a busy thread would have taken it for a long press.
    this.tree.dispatchNow(this.tree.nodeOf(touched.tag) ?? touched, 'topTouchEnd', eventOf(false), DISCRETE);
    return true;
  }

  scroll(points: number): void {
    const touched = this.tree.touchedAt(SCREEN.width / 2, this.tree.keyboardTop / 2);
    const list = touched && around(touched, ({ name }) => name === 'RCTScrollView');
    if (list) this.tree.drag(list, 0, points);
  }

  /** Puts a text into a field, as the keyboard does. */
  async type(field: ShadowNode, text: string): Promise<void> {
    this.tree.focus(field);
    field.family.text = text;
    field.family.edits += 1;
    this.tree.dispatch(field, 'topChange', { text, eventCount: field.family.edits }, DISCRETE);
    await wait(1);
  }

  /** What stands in a field. */
  valueOf({ family, props }: ShadowNode): string {
    return String(family.text ?? props.text ?? props.value ?? '');
  }

  /** What is written below the lower edge of what it belongs to, over whatever comes next. */
  spilled(target: Target): string[] {
    const bottomOf = (node: ShadowNode) => {
      const { y, height } = this.tree.frameOf(node);
      return y + height;
    };
    return this.findAll(target).flatMap(node => {
      const bottom = bottomOf(node) + A_PIXEL;
      const texts = [...node.all()].filter(({ name }) => name === 'RCTText');
      return texts.filter(text => bottomOf(text) > bottom).map(text => `${text.text()} (${nameOf(node)})`);
    });
  }

  /** All that can be read on the screen, a line each. */
  read(): string {
    const lines: string[] = [];
    const visit = (node: ShadowNode, depth: number) => {
      if (node.props.display === 'none') return;
      const role = roleOf(node);
      const isText = node.name === 'RCTText';
      if (isText || role) {
        const state = JSON.stringify(node.props.accessibilityState ?? {});
        const said = isText ? node.text() : `[${role}] ${nameOf(node)}`;
        const held = role === 'textbox' ? ` "${this.valueOf(node)}"` : '';
        lines.push(`${'  '.repeat(depth)}${said}${held}${state === '{}' ? '' : ` ${state}`}`);
      }
      for (const child of isText ? [] : node.children) visit(child, depth + (role ? 1 : 0));
    };
    for (const root of this.tree.roots) visit(root, 0);
    return lines.join('\n');
  }
}

function roleOf({ name, props }: ShadowNode): string | undefined {
  if (name === 'AndroidTextInput') return 'textbox';
  return (props.role ?? props.accessibilityRole) as string | undefined;
}

function nameOf(node: ShadowNode): string {
  const label = node.props.accessibilityLabel ?? node.props['aria-label'];
  if (label !== undefined) return String(label);
  if (node.name === 'AndroidTextInput') return String(node.props.placeholder ?? '');
  return [...node.all()]
    .filter(({ name }) => name === 'RCTText')
    .map(text => text.text())
    .join(' ');
}

function around(node: ShadowNode, fits: (node: ShadowNode) => boolean): ShadowNode | undefined {
  let at: ShadowNode | undefined = node;
  while (at && !fits(at)) at = at.family.parent;
  return at;
}
