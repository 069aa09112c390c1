import { createContext } from 'react';
import { Animated, type View } from 'react-native';
import { createListeners } from '@/basics/listeners';
import { placeOf } from '@/platform/view-place';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ignoreClicksFromBefore } from '@/ui/kit/windows/stray-clicks';
import { dropTarget, offsetAtEdge, type Place, type Point, type Rectangle, type ScrollFigures } from './drop-target';

const HOLD_MS = 500;
const MEASURE_MS = 100;
/** A slower frame scrolls no farther than one of this length. */
const LONGEST_FRAME_MS = 32;
/** How far a finger may slip and still hold, or leave things where they are. */
const SLIP = uiSize(8);

/** Something that can be dragged over the others of its group. */
export type ContactDragMember = {
  readonly id: string;
  readonly group: string;
  readonly node: View;
  isDisabled(): boolean;
  /** It was picked up. */
  onHold(): void;
  /** It was let go over another one. Resolves when it stands in its new place, or stays in the old one. */
  onDrop(target: string): Promise<void>;
};

/** The list in which things are dragged. */
export type ContactDragHost = {
  viewport(): View | null;
  scroll(): ScrollFigures;
  scrollTo(offset: number): void;
};

/** What is dragged, by its place in the list's viewport when it was picked up. */
export type LiftedContact = { readonly id: string; readonly place: Rectangle };

type Touch = {
  readonly member: ContactDragMember;
  readonly start: Point;
  last: Point;
  hasMoved: boolean;
  isLifted: boolean;
  /** Where the others of its group are, once that is known. */
  places?: readonly Place[];
  /** It ended before all that was known: on a slow device a quick drag does. */
  isLetGo: boolean;
  holdTimer?: ReturnType<typeof setTimeout>;
};

export type VirtualContactDrag = ReturnType<typeof createVirtualContactDrag>;

/** The drags of the list around; undefined where nothing can be dragged. */
export const ContactDragContext = createContext<VirtualContactDrag | undefined>(undefined);

/**
 * Follows a finger or a mouse from the touch of a card to its drop. What is dragged stays in its place, unseen: the list
 * draws a copy, moved by `travel`.
 */
export function createVirtualContactDrag(host: ContactDragHost) {
  const members = new Map<string, ContactDragMember>();
  const listeners = createListeners();
  const travel = new Animated.ValueXY();
  let touch: Touch | undefined;
  let lifted: LiftedContact | undefined;
  let target: string | undefined;
  /** Where the finger was when the copy last moved. */
  let followed: Point | undefined;
  let viewport: Rectangle;
  /** How far the drag itself has scrolled the list: a phone tells that some frames later. */
  let scrolledTo: number | undefined;
  let frame = 0;
  let frameAt = 0;
  let measuredAt = 0;

  /** `isAtOnce` picks it up without a hold. */
  function press(id: string, start: Point, isAtOnce: boolean): void {
    cancel();
    const member = members.get(id);
    if (!member || member.isDisabled()) return;
    const own: Touch = { member, start, last: start, hasMoved: false, isLifted: false, isLetGo: false };
    touch = own;
    if (isAtOnce) void lift(own);
    else own.holdTimer = setTimeout(() => void lift(own), HOLD_MS);
  }

  async function lift(own: Touch): Promise<void> {
    const { member } = own;
    own.holdTimer = undefined;
    if (member.isDisabled()) return cancel();
    // Already now nothing else may take the touch.
    listeners.notify();
    member.onHold();
    // What appears under the finger isn't meant.
    ignoreClicksFromBefore();
    const list = host.viewport();
    if (!list) return cancel();
    // The others, too: a quick drag is over before the next frame. One that has gone holds nothing up.
    void measure(own);
    const [rectangle, around] = await Promise.all([placeOf(member.node), placeOf(list)]);
    if (touch !== own) return;
    if (member.isDisabled() || !isVisible(rectangle)) return cancel();
    viewport = around;
    lifted = { id: member.id, place: { ...rectangle, x: rectangle.x - around.x, y: rectangle.y - around.y } };
    scrolledTo = undefined;
    frameAt = 0;
    measuredAt = 0;
    own.isLifted = true;
    follow(own, host.scroll().offset);
    frame = requestAnimationFrame(time => step(own, time));
    listeners.notify();
    if (own.isLetGo) drop();
  }

  function step(own: Touch, time: number): void {
    if (own.member.isDisabled()) {
      cancel();
      return;
    }
    const elapsed = frameAt ? Math.min(time - frameAt, LONGEST_FRAME_MS) : 16;
    frameAt = time;
    const scroll = host.scroll();
    const from = scrolledTo ?? scroll.offset;
    const offset = own.hasMoved ? offsetAtEdge({ ...scroll, offset: from }, viewport, own.last.y, elapsed) : from;
    scrolledTo = offset === from ? undefined : offset;
    if (scrolledTo !== undefined) host.scrollTo(scrolledTo);
    follow(own, offset);
    if (!measuredAt || time - measuredAt > MEASURE_MS) {
      measuredAt = time;
      void measure(own);
    }
    frame = requestAnimationFrame(next => step(own, next));
  }

  function follow({ start, last, places = [] }: Touch, offset: number): void {
    if (last !== followed) travel.setValue({ x: last.x - start.x, y: last.y - start.y });
    followed = last;
    const next = dropTarget(places, last, offset);
    if (next === target) return;
    target = next;
    listeners.notify();
  }

  async function measure(own: Touch): Promise<void> {
    const { offset } = host.scroll();
    const { id, group } = own.member;
    const others = [...members.values()].filter(other => other.group === group && other.id !== id);
    const found = await Promise.all(
      others.map(async other => ({ ...(await placeOf(other.node)), id: other.id, offset })),
    );
    if (touch !== own) return;
    own.places = found.filter(isVisible);
    if (own.isLetGo) drop();
  }

  /** The finger is somewhere else. Whether something is being dragged. */
  function move(finger: Point, fingers: number): boolean {
    if (!touch || touch.isLetGo) return false;
    touch.last = finger;
    touch.hasMoved ||= Math.hypot(finger.x - touch.start.x, finger.y - touch.start.y) > SLIP;
    if (fingers !== 1 || (touch.holdTimer && touch.hasMoved)) cancel();
    return !!touch && !touch.holdTimer;
  }

  function end(isDrop: boolean): void {
    if (!touch) return;
    const { member, holdTimer, hasMoved } = touch;
    clearTimeout(holdTimer);
    cancelAnimationFrame(frame);
    if (lifted) follow(touch, host.scroll().offset);
    const wanted = isDrop && hasMoved && !member.isDisabled() ? target : undefined;
    const dropped = lifted;
    const putDown = () => {
      if (lifted !== dropped) return;
      lifted = undefined;
      listeners.notify();
    };
    touch = undefined;
    target = undefined;
    listeners.notify();
    // The copy stays where it was let go until the others have made room.
    if (wanted !== undefined && members.has(wanted)) void member.onDrop(wanted).finally(() => putDown());
    else putDown();
  }

  function cancel(): void {
    end(false);
  }

  function drop(): void {
    if (touch && !touch.holdTimer && !(touch.isLifted && touch.places)) touch.isLetGo = true;
    else end(true);
  }

  return {
    travel,
    watch: listeners.add,
    lifted: () => lifted,
    target: () => target,
    /** Whether the touch belongs to a drag, and to nothing else. */
    isDragging: () => !!touch && !touch.holdTimer,
    press,
    move,
    drop,
    cancel,
    /** Gives back the function that takes the member out again. */
    join(member: ContactDragMember): () => void {
      members.set(member.id, member);
      return () => {
        if (members.get(member.id) === member) members.delete(member.id);
        if (touch?.member === member) cancel();
      };
    },
  };
}

function isVisible({ width, height }: Rectangle): boolean {
  return width > 0 && height > 0;
}
