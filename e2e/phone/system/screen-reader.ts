import type { ShadowNode } from './shadow-node';

/** Whatever has one of these and no name, React Native describes by all that stands in it. */
const TELLING = ['role', 'accessibilityRole', 'accessibilityState', 'accessibilityActions'];

/**
 * What Android's screen reader says in a window, stop by stop: it stops at all that can be pressed, and says with it what is
 * in it and can't; and at what else has words.
 */
export function spokenStops(window: ShadowNode): string[] {
  const stops: string[] = [];
  const visit = (node: ShadowNode, isPartOfStop: boolean) => {
    const isStop = takesFocus(node) || (!isPartOfStop && hasWords(node));
    if (isStop) stops.push(wordsOf(node));
    for (const part of partsOf(node)) visit(part, isPartOfStop || takesFocus(node));
  };
  visit(window, false);
  return stops.filter(Boolean);
}

function partsOf({ name, children }: ShadowNode): ShadowNode[] {
  if (name === 'RCTText') return [];
  return children.filter(
    ({ name, props }) =>
      name !== 'RCTModalHostView' &&
      props.display !== 'none' &&
      props.importantForAccessibility !== 'no-hide-descendants',
  );
}

function takesFocus({ name, props }: ShadowNode): boolean {
  if (props.importantForAccessibility === 'no') return false;
  const actions = (props.accessibilityActions ?? []) as { name: string }[];
  return (
    props.accessible === true ||
    props.focusable === true ||
    name === 'AndroidTextInput' ||
    name === 'AndroidSwitch' ||
    actions.some(({ name }) => name === 'activate' || name === 'longpress')
  );
}

function hasWords(node: ShadowNode): boolean {
  if (node.props.importantForAccessibility === 'no') return false;
  return node.name === 'RCTText' || nameOf(node) !== '' || TELLING.some(name => node.props[name] != null);
}

function wordsOf(node: ShadowNode): string {
  if (nameOf(node)) return nameOf(node);
  if (node.name === 'RCTText') return node.text();
  const parts = partsOf(node).filter(part => !takesFocus(part));
  return parts.map(wordsOf).filter(Boolean).join(', ');
}

function nameOf({ props }: ShadowNode): string {
  const value = props.accessibilityValue as { text?: string } | undefined;
  return [props.accessibilityLabel ?? props['aria-label'], value?.text].filter(Boolean).join(', ');
}
