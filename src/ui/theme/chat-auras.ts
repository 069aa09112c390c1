import { palette, type ThemeId } from './themes';

export type ChatAuraId = 'classic' | 'soft-light' | 'embrace' | 'satin';

export const defaultChatAura: ChatAuraId = 'classic';

export const chatAuras: readonly { id: ChatAuraId; name: string; description: string }[] = [
  {
    id: 'classic',
    name: 'Это классика',
    description: 'Привычные подложки сообщений без дополнительных эффектов.',
  },
  { id: 'soft-light', name: 'Мягкий свет', description: 'Спокойное свечение и мягкие края.' },
  { id: 'embrace', name: 'Объятие', description: 'Округлые формы и нежный свет по краю.' },
  { id: 'satin', name: 'Тихий шёлк', description: 'Плавный перелив оттенков выбранной темы.' },
];

/** How a bubble is drawn. Lengths are design units, colours #rrggbb. */
export type ChatAuraStyle = {
  id: ChatAuraId;
  fill: string;
  /** The gradient over the fill: start, middle, end. */
  from: string;
  middle: string;
  to: string;
  edge: string;
  edgeWidth: number;
  /** A second outline just inside the first. */
  innerEdge: string;
  /** Of the white light over the fill, where it is strongest. */
  lightOpacity: number;
  radius: number;
  /** The radius of the bottom corner on the sender's side. */
  tail: number;
  insetHorizontal: number;
  insetVertical: number;
  shadow?: string;
};

/** The id itself, or the default for whatever is none. */
export function validChatAura(id: unknown): ChatAuraId {
  return chatAuras.find(aura => aura.id === id)?.id ?? defaultChatAura;
}

const made = new Map<string, ChatAuraStyle>();

/** The same record for the same bubble, so that what is drawn with it needn't be drawn again. */
export function chatAuraStyle(aura: ChatAuraId, theme: ThemeId, isOutgoing: boolean): ChatAuraStyle {
  const key = `${theme}:${aura}:${isOutgoing}`;
  const known = made.get(key);
  if (known) return known;
  const style = makeStyle(aura, theme, isOutgoing);
  made.set(key, style);
  return style;
}

function makeStyle(id: ChatAuraId, theme: ThemeId, isOutgoing: boolean): ChatAuraStyle {
  const { outgoing, incoming, blue, blueLight, ink } = palette(theme);
  const bubble = isOutgoing ? outgoing : incoming;
  const inTheme = (light: number, dark: number) => (theme === 'dark' ? dark : light);
  // Every tone starts from the bubble's own colour, also where the fill is another.
  const toned = (colour: string, light: number, dark: number) => mix(bubble, colour, inTheme(light, dark));
  const innerEdge = toned('#ffffff', 0.78, 0.18);
  switch (id) {
    case 'classic':
      return {
        id,
        fill: bubble,
        from: bubble,
        middle: bubble,
        to: bubble,
        edge: toned(ink, 0.12, 0.2),
        edgeWidth: 1,
        innerEdge,
        lightOpacity: 0,
        radius: 21,
        tail: 6,
        insetHorizontal: 0,
        insetVertical: 0,
        ...(!isOutgoing && { shadow: '0 1px 3px rgba(20,45,66,0.09)' }),
      };
    case 'soft-light':
      return {
        id,
        fill: toned(blueLight, 0.28, 0.08),
        from: toned(blue, 0.13, 0.02),
        middle: toned(blueLight, 0.3, 0.1),
        to: toned('#ffffff', 0.38, 0.065),
        edge: toned(blue, 0.28, 0.4),
        edgeWidth: 1,
        innerEdge,
        lightOpacity: inTheme(0.3, 0.05),
        radius: 26,
        tail: 8,
        insetHorizontal: 3,
        insetVertical: 3,
        shadow: '0 4px 12px rgba(10,28,44,0.11)',
      };
    case 'embrace':
      return {
        id,
        fill: bubble,
        from: toned('#ffffff', 0.22, 0.04),
        middle: bubble,
        to: toned(blue, 0.04, 0.02),
        edge: toned('#ffffff', 0.82, 0.22),
        edgeWidth: 1.25,
        innerEdge,
        lightOpacity: inTheme(0.12, 0.025),
        radius: 30,
        tail: 11,
        insetHorizontal: 4,
        insetVertical: 3,
        shadow: '0 4px 11px rgba(10,28,44,0.14)',
      };
    default:
      return {
        id,
        fill: bubble,
        from: toned('#ffffff', 0.34, 0.045),
        middle: toned(blue, 0.025, 0.015),
        to: toned(blue, 0.1, 0.02),
        edge: toned('#ffffff', 0.72, 0.24),
        edgeWidth: 1,
        innerEdge,
        lightOpacity: inTheme(0.14, 0.025),
        radius: 22,
        tail: 5,
        insetHorizontal: 3,
        insetVertical: 2,
        shadow: '0 4px 10px rgba(10,28,44,0.13)',
      };
  }
}

/** The colour `t` of the way from `a` to `b`, both #rrggbb; an opacity behind them is left out. */
export function mix(a: string, b: string, t: number): string {
  const pair = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16);
  const mixed = [1, 3, 5].map(at => Math.round(pair(a, at) * (1 - t) + pair(b, at) * t));
  return `#${mixed.map(value => value.toString(16).padStart(2, '0')).join('')}`;
}
