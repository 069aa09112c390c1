import { pathToFileURL } from 'node:url';
import { type Css, colorOf, css, length } from './css';
import { layersOf } from './layers';
import { BARS, SCREEN } from './layout';
import type { Props, ShadowNode } from './shadow-node';
import type { ShadowTree } from './shadow-tree';
import { DENSITY, fontFile, type Run, sizeOf, type Texts, WEIGHTS } from './texts';
import { vectorPicture } from './vector-picture';

const SIDES = ['Top', 'Right', 'Bottom', 'Left'];
const CORNERS = ['TopLeft', 'TopRight', 'BottomRight', 'BottomLeft'];

export type Equipment = {
  fonts: string;
  /** Where the app's own pictures lie, by the names that Android gives them. */
  pictures: ReadonlyMap<string, string>;
  hasLightBar: boolean;
};

/** A page that looks as the phone's screen does now. */
export function pictureOf(tree: ShadowTree, { fonts, pictures, hasLightBar }: Equipment): string {
  const painter = new Painter(tree.texts, pictures);
  const surfaces = tree.surfaces().map(node => painter.paint(node, 0, 0));
  const faces = WEIGHTS.map((_, index) => {
    const weight = (index + 1) * 100;
    const source = pathToFileURL(`${fonts}/${fontFile(weight)}`);
    return `@font-face { font-family: Phone; font-weight: ${weight}; src: url("${source}") }`;
  });
  return `<!doctype html><meta charset="utf-8"><style>
    ${faces.join('\n')}
    body { margin: 0; overflow: hidden; text-rendering: geometricPrecision }
    div, img, svg, i { position: absolute; box-sizing: border-box; white-space: pre }
    .clock { left: 16px; font: 12px/${BARS.top}px Phone; color: ${hasLightBar ? 'white' : 'black'} }
    .keyboard { top: ${tree.keyboardTop}px; width: 100%; height: 100%; background: #c8ccd4 }
    .gestures { top: ${SCREEN.height - 10}px; left: 37%; width: 26%; height: 4px; background: #0006 }
    </style>${surfaces.join('')}<i class="keyboard"></i><i class="clock">12:00</i><i class="gestures"></i>`;
}

class Painter {
  constructor(
    private readonly texts: Texts,
    private readonly pictures: ReadonlyMap<string, string>,
  ) {}

  paint(node: ShadowNode, x: number, y: number, isBare = false): string {
    const { props, family } = node;
    const { width = 0, height = 0 } = family.frame ?? {};
    const place: Css = { left: x, top: y, width, height, ...looksOf(props) };
    if (node.name === 'RNSVGSvgViewAndroid') return vectorPicture(node, place);
    if (node.name === 'RCTText' || node.name === 'AndroidTextInput') return box(place, this.text(node));
    if (isBare) return box(place);
    const [top = 0, , , left = 0] = SIDES.map(side => borderOf(props, side));
    const above = layersOf(node)
      .sort((one, other) => elevationOf(one.node) - elevationOf(other.node))
      .map(layer => this.paint(layer.node, layer.x - left, layer.y - top, layer.isBare));
    if (/ScrollView$/.test(node.name)) place.overflow = 'hidden';
    return box(place, this.content(node) + above.join(''));
  }

  private content({ name, props }: ShadowNode): string {
    if (name === 'AndroidSwitch') {
      const track = box({
        inset: '6px 5px',
        'border-radius': '8px',
        background: colorOf(props.trackTintColor) ?? '#999',
      });
      const thumb = { [props.on ? 'right' : 'left']: '2px', top: 3, width: 21, height: 21, 'border-radius': '50%' };
      return (
        track + box({ ...thumb, background: colorOf(props.thumbTintColor) ?? '#eee', 'box-shadow': '0 1px 3px #0006' })
      );
    }
    if (/Video|Camera/.test(name)) return box({ inset: 0, background: '#456' });
    if (name !== 'RCTImageView') return '';
    const [source] = [props.source ?? props.src].flat() as ({ uri?: string } | undefined)[];
    if (!source?.uri) return '';
    const uri = /^(file|data|https?):/.test(source.uri) ? source.uri : this.pictures.get(source.uri);
    const fit = { contain: 'contain', stretch: 'fill', center: 'scale-down' }[String(props.resizeMode)] ?? 'cover';
    const style: Css = { inset: 0, width: '100%', height: '100%', 'object-fit': fit };
    if (props.resizeMode === 'repeat') {
      // In points of the screen, whatever the size that the app knows of the picture.
      return box({ ...style, background: `image-set("${uri}" ${DENSITY}x)` });
    }
    if (props.blurRadius) style.filter = `blur(${props.blurRadius}px)`;
    if (props.tintColor === undefined) return `<img src="${uri}" style="${css(style)}">`;
    const mask = `url("${uri}") center / ${fit === 'fill' ? '100% 100%' : fit} no-repeat`;
    return box({ ...style, background: colorOf(props.tintColor), mask });
  }

  private text(node: ShadowNode): string {
    const { props } = node;
    const inner = node.family.inner!;
    const isField = node.name === 'AndroidTextInput';
    const text = this.texts.set(node, isField && !props.multiline ? Number.POSITIVE_INFINITY : inner.width);
    const room = Math.max(0, inner.height - text.height);
    const vertical = props.textAlignVertical ?? (isField ? 'center' : 'top');
    let top = inner.y + text.above + (vertical === 'center' ? room / 2 : vertical === 'bottom' ? room : 0);
    const lines = text.lines.map(({ runs, height }) => {
      const style = { left: inner.x, top, width: inner.width, height, 'text-align': props.textAlign as string };
      top += height;
      return box({ ...style, ...(runs[0] && fontOf(runs[0])), 'line-height': `${height}px` }, runs.map(run).join(''));
    });
    return lines.join('');
  }
}

function run(part: Run): string {
  if (part.room !== undefined) return `<span style="display: inline-block; width: ${part.room}px"></span>`;
  const { color, textDecorationLine, textTransform, fontVariant } = part.style as Record<string, never>;
  const style: Css = {
    ...fontOf(part),
    'line-height': 0,
    color: colorOf(color ?? -16777216),
    'text-decoration': textDecorationLine,
    'text-transform': textTransform,
    'font-variant': fontVariant && [fontVariant].flat().join(' '),
  };
  return `<span style="${css(style)}">${escaped(part.text)}</span>`;
}

function fontOf({ style }: Run): Css {
  const family = ['serif', 'monospace'].find(name => name === style.fontFamily) ?? 'Phone, sans-serif';
  return {
    'font-family': family,
    'font-size': `${sizeOf(style)}px`,
    'font-weight': style.fontWeight as string,
    'font-style': style.fontStyle as string,
    'letter-spacing': style.letterSpacing === undefined ? undefined : `${style.letterSpacing}px`,
  };
}

function looksOf(props: Props): Css {
  const looks: Css = {
    background: colorOf(props.backgroundColor),
    opacity: props.opacity as number,
    overflow: props.overflow === 'hidden' ? 'hidden' : undefined,
    transform: list(
      props.transform,
      ([name, value]) => `${name}(${/^translate|perspective/.test(name) ? length(value) : value})`,
    ),
    'transform-origin': Array.isArray(props.transformOrigin) ? props.transformOrigin.map(length).join(' ') : undefined,
    filter: list(props.filter, ([name, value]) => `${name}(${name === 'blur' ? length(value) : value})`),
    'border-style': (props.borderStyle as string) ?? 'solid',
    'border-radius': CORNERS.map(corner => length(props[`border${corner}Radius`] ?? props.borderRadius ?? 0)).join(' '),
    'border-width': SIDES.map(side => `${borderOf(props, side)}px`).join(' '),
    'border-color': SIDES.map(side => colorOf(props[`border${side}Color`] ?? props.borderColor ?? -16777216)).join(' '),
  };
  const shadows = ((props.boxShadow ?? []) as Record<string, number>[]).map(
    ({ offsetX, offsetY, blurRadius = 0, spreadDistance = 0, color, inset }) =>
      `${inset ? 'inset ' : ''}${offsetX}px ${offsetY}px ${blurRadius}px ${spreadDistance}px ${colorOf(color ?? -16777216)}`,
  );
  const height = elevationOf({ props });
  if (height && looks.background) shadows.push(`0 ${height / 2}px ${height}px #0004`);
  if (shadows.length) looks['box-shadow'] = shadows.join();
  return looks;
}

const elevationOf = ({ props }: { props: Props }) => Number(props.elevation) || 0;

/** As wide as the browser draws it: in whole points. */
function borderOf(props: Props, side: string): number {
  const width = Number(props[`border${side}Width`] ?? props.borderWidth ?? 0);
  return width < 1 ? Math.ceil(width) : Math.floor(width);
}

function list(steps: unknown, write: (step: [string, unknown]) => string): string | undefined {
  return Array.isArray(steps) && steps.length ? steps.flatMap(Object.entries).map(write).join(' ') : undefined;
}

const box = (style: Css, content = '') => `<div style="${css(style)}">${content}</div>`;
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

/** The pictures that are packed with the app. */
export function packagedPictures(script: string, packaged: string): ReadonlyMap<string, string> {
  const found = script.matchAll(/"httpServerLocation": "\/(.*?)",[^}]*?"hash": "(.*?)",\s*"name": "(.*?)"/g);
  const nameOf = (path: string) =>
    path
      .toLowerCase()
      .replaceAll('/', '_')
      .replace(/[^a-z0-9_]/g, '')
      .replace(/^assets_/, '');
  return new Map(
    [...found].map(([, folder, hash, name]) => [
      nameOf(`${folder}/${name}`),
      pathToFileURL(`${packaged}/assets/${hash}`).href,
    ]),
  );
}
