import { createListeners } from '@/basics/listeners';
import type { DevicePosition, Position } from './position';
import { PositionFailure } from './position-failure';

const positions = createListeners<[Position]>();
const failures = createListeners<[PositionFailure]>();

/** A test's phone: it stands at `place`, or knows no place for the reason in `failure`. `move` tells all watches. */
export const devicePosition: DevicePosition & {
  allowed: 'granted' | 'prompt' | 'denied';
  answer: boolean;
  place: Position;
  failure: PositionFailure['reason'] | null;
  readonly watches: number;
  move(place: Position): void;
  fail(reason: PositionFailure['reason']): void;
} = {
  allowed: 'granted',
  answer: true,
  place: { latitude: 55.75, longitude: 37.62, accuracy: 12, updatedAt: 0 },
  failure: null,
  get watches() {
    return positions.size;
  },
  move(place) {
    devicePosition.place = place;
    positions.notify(place);
  },
  fail: reason => failures.notify(new PositionFailure(reason)),
  permission: async () => devicePosition.allowed,
  async ask() {
    if (devicePosition.allowed === 'prompt') devicePosition.allowed = devicePosition.answer ? 'granted' : 'denied';
    return devicePosition.allowed === 'granted';
  },
  async read() {
    if (devicePosition.failure) throw new PositionFailure(devicePosition.failure);
    return devicePosition.place;
  },
  watch(_pace, onPosition, onFailure) {
    const ends = [positions.add(position => onPosition(position)), failures.add(failure => onFailure(failure))];
    return () => {
      for (const end of ends) end();
    };
  },
};
