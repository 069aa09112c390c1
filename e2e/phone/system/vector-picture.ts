import { type Css, colorOf, css } from './css';
import type { Props, ShadowNode } from './shadow-node';

type Brush = { type: number; payload?: number; brushRef?: string };

const CAPS = ['butt', 'round', 'square'];
const JOINS = ['miter', 'round', 'bevel'];
/** Attributes that mean the same in the phone's views and in a page. */
const SAME = 'd x y width height rx ry cx cy r fx fy x1 y1 x2 y2 opacity fillOpacity strokeOpacity strokeWidth'.split(
  ' ',
);

/** What `react-native-svg` draws. */
export function vectorPicture(node: ShadowNode, place: Css): string {
  const { minX = 0, minY = 0, vbWidth, vbHeight, align = 'xMidYMid', meetOrSlice } = node.props;
  const view = vbWidth ? `viewBox="${minX} ${minY} ${vbWidth} ${vbHeight}"` : '';
  const fit = align === 'none' ? align : `${align} ${meetOrSlice === 1 ? 'slice' : 'meet'}`;
  const parts = node.children.map(child => part(child, `v${node.tag}-`)).join('');
  return `<svg ${view} preserveAspectRatio="${fit}" style="${css(place)}">${parts}</svg>`;
}

/** `scope` keeps the names of one picture apart from those of others. */
function part({ name, props, children }: ShadowNode, scope: string): string {
  const element = name
    .replace(/^RNSVG(Group)?/, (_, group) => (group ? 'g' : ''))
    .replace(/^[A-Z]/, letter => letter.toLowerCase());
  const attributes: Record<string, unknown> = Object.fromEntries(SAME.map(key => [key, props[key]]));
  if (element === 'radialGradient') attributes.r = props.rx;
  if (props.patternUnits === 1) attributes.patternUnits = 'userSpaceOnUse';
  const own = (props.propList ?? []) as string[];
  for (const key of ['fill', 'stroke']) if (own.includes(key)) attributes[key] = paint(props[key] as Brush, scope);
  if (own.includes('fillRule')) attributes['fill-rule'] = props.fillRule === 0 ? 'evenodd' : 'nonzero';
  if (own.includes('strokeLinecap')) attributes['stroke-linecap'] = CAPS[Number(props.strokeLinecap)];
  if (own.includes('strokeLinejoin')) attributes['stroke-linejoin'] = JOINS[Number(props.strokeLinejoin)];
  if (Array.isArray(props.strokeDasharray)) attributes['stroke-dasharray'] = props.strokeDasharray.join(' ');
  if (props.name) attributes.id = scope + props.name;
  if (props.mask) attributes.mask = `url(#${scope}${props.mask})`;
  if (props.clipPath) attributes['clip-path'] = `url(#${scope}${props.clipPath})`;
  if (Array.isArray(props.matrix)) attributes.transform = `matrix(${props.matrix.join(' ')})`;
  const stops = gradient(props, attributes);
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined && value !== null)
    .map(
      ([key, value]) =>
        `${key.replace(/^(fill|stroke)([A-Z])/, (_, start, letter) => `${start}-${letter.toLowerCase()}`)}="${value}"`,
    );
  return `<${element} ${written.join(' ')}>${stops}${children.map(child => part(child, scope)).join('')}</${element}>`;
}

function paint(brush: Brush | undefined, scope: string): string | undefined {
  if (!brush) return 'none';
  return brush.type === 1 ? `url(#${scope}${brush.brushRef})` : colorOf(brush.payload);
}

function gradient(props: Props, attributes: Record<string, unknown>): string {
  if (!Array.isArray(props.gradient)) return '';
  attributes.gradientUnits = props.gradientUnits === 1 ? 'userSpaceOnUse' : 'objectBoundingBox';
  if (Array.isArray(props.gradientTransform))
    attributes.gradientTransform = `matrix(${props.gradientTransform.join(' ')})`;
  const steps = props.gradient as number[];
  let stops = '';
  for (let at = 0; at < steps.length; at += 2)
    stops += `<stop offset="${steps[at]}" stop-color="${colorOf(steps[at + 1])}"/>`;
  return stops;
}
