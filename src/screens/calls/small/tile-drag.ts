import { Animated, PanResponder } from 'react-native';
import { within } from '@/basics/within';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ignoreClickOfDrag } from '@/ui/kit/windows/stray-clicks';

type Point = { x: number; y: number };

const MARGIN = uiSize(12);
/** A finger that has gone no further means a tap. */
const STILL = 8;

/** Moves a tile about in its frame. It stays where it is left. */
export function createTileDrag(size: { width: number; height: number }) {
  const position = new Animated.ValueXY();
  let at: Point = { x: 0, y: 0 };
  let from = at;
  let hasMoved = false;
  /** How far the tile can go; nothing before the frame was measured. */
  let room: Point | undefined;

  const place = (x: number, y: number) => {
    if (!room) return;
    at = { x: within(x, 0, room.x), y: within(y, 0, room.y) };
    position.setValue(at);
  };

  const { panHandlers: handlers } = PanResponder.create({
    onStartShouldSetPanResponder: () => true,
    onMoveShouldSetPanResponder: () => true,
    onPanResponderTerminationRequest: () => false,
    onPanResponderGrant() {
      from = at;
      hasMoved = false;
    },
    onPanResponderMove(_, { dx, dy }) {
      hasMoved ||= Math.hypot(dx, dy) >= STILL;
      place(from.x + dx, from.y + dy);
    },
    onPanResponderRelease() {
      if (hasMoved) ignoreClickOfDrag();
      else drag.onTap();
    },
  });

  const drag = {
    handlers,
    position,
    onTap: () => {},
    /** The first time in the lower right corner, later in the same part of the frame. */
    fit(frame: { width: number; height: number }): void {
      const before = room;
      room = { x: Math.max(0, frame.width - size.width), y: Math.max(0, frame.height - size.height) };
      if (!before) place(room.x - MARGIN, room.y - MARGIN);
      else place((at.x / Math.max(1, before.x)) * room.x, (at.y / Math.max(1, before.y)) * room.y);
    },
  };
  return drag;
}
