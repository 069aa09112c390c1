import type { Size } from '@/basics/fitted-size';

/** What marks the point itself: lengths are those of the drawing. */
type Spot = { dot?: number; ring?: number; frame?: Size };

/** Stands on a point of a photo. */
export type PinLook = {
  colour: string;
  /** Of the number in its head. */
  ink: string;
  /** Of the head. */
  fill: string;
  line: string;
  /** How far the head is to the right of the point, where there is room. */
  lean: number;
  /** What leads from the head to the point. A needle ends so far above it. */
  body: 'wedge' | { needle: number };
  spot: Spot;
};

/** A small piece of a photo, with a pin of its own. */
export type ThumbnailLook = {
  border: number;
  borderColour: string;
  /** Of the pin's head. */
  radius: number;
  line: string;
  lean: number;
  spot: Spot;
};

export type LoupeLook = {
  /** How much of the photo's width the lens takes. */
  share: number;
  /** The picture around the lens, `<look>-precision-rim`, with its opening: all in units of that picture. */
  rim: Size & { x: number; y: number; radiusX: number; radiusY: number };
  marker: LoupeMarkerLook;
};

/** What stands on the point in the lens. */
export type LoupeMarkerLook = {
  /** Of the head, and how far it stands above the point and to its right. */
  radius: number;
  stem: number;
  lean: number;
  colour: string;
  fill: string;
  ink: string;
  /** Around the head. */
  line: Line;
  stemWidth: number;
  /** Around the stem. */
  halo?: string;
  dot?: { fill: string; line: Line };
  hasFrame?: true;
};

type Line = { colour: string; width: number };
