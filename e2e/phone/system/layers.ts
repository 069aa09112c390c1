import type { ShadowNode } from './shadow-node';

/** A view on another one. `isBare` if what it holds lies beside it, not in it. */
export type Layer = { node: ShadowNode; x: number; y: number; isBare: boolean };

/**
 * What lies on a view, from the lowest to the highest, with its place there. React Native takes views apart that need to hold
 * nothing together: what was in them can then lie above what is beside them.
 */
export function layersOf(node: ShadowNode): Layer[] {
  const layers: Layer[] = [];
  const add = (parent: ShadowNode, left: number, top: number) => {
    for (const child of parent.children) {
      const { frame } = child.family;
      if (!frame || child.props.display === 'none' || child.name === 'RCTModalHostView') continue;
      const [x, y] = [left + frame.x, top + frame.y];
      const isBare = !holdsTogether(child);
      layers.push({ node: child, x, y, isBare });
      if (isBare) add(child, x, y);
    }
  };
  const { x, y } = node.family.scrolled;
  add(node, -x, -y);
  const height = (layer: Layer) => Number(layer.node.props.zIndex) || 0;
  return layers.sort((one, other) => height(one) - height(other));
}

function holdsTogether({ name, props }: ShadowNode): boolean {
  return (
    name !== 'RCTView' ||
    props.collapsable === false ||
    props.accessible === true ||
    props.pointerEvents === 'none' ||
    props.pointerEvents === 'box-only' ||
    (props.opacity ?? 1) !== 1 ||
    (props.overflow ?? 'visible') !== 'visible' ||
    (props.importantForAccessibility ?? 'auto') !== 'auto' ||
    Object.keys(props).some(key =>
      /^(on(?!Layout)|transform$|zIndex|elevation|filter|nativeID|mixBlendMode|isolation)/.test(key),
    )
  );
}

/** How far a view is moved from where it was laid out. */
export function shiftOf({ props }: ShadowNode): { x: number; y: number } {
  const steps = Array.isArray(props.transform) ? (props.transform as Record<string, unknown>[]) : [];
  const sum = (name: string) => steps.reduce((all, step) => all + (Number(step[name]) || 0), 0);
  return { x: sum('translateX'), y: sum('translateY') };
}

/** What a finger touches at a place of a view. */
export function topmostAt(node: ShadowNode, x: number, y: number, isBare = false): ShadowNode | undefined {
  const { name, props, family } = node;
  const { width = 0, height = 0 } = family.frame ?? {};
  const isInside = x >= 0 && y >= 0 && x < width && y < height;
  if (props.pointerEvents === 'none') return undefined;
  if (!isInside && (props.overflow ?? 'visible') !== 'visible') return undefined;
  const isWhole = isBare || props.pointerEvents === 'box-only' || /^RNSVG|^RCTText$/.test(name);
  for (const layer of isWhole ? [] : layersOf(node).reverse()) {
    const shift = shiftOf(layer.node);
    const found = topmostAt(layer.node, x - layer.x - shift.x, y - layer.y - shift.y, layer.isBare);
    if (found) return found;
  }
  return isInside && props.pointerEvents !== 'box-none' ? node : undefined;
}
