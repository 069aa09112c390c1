/** "refused": its owner doesn't let the app know. "switched-off": the device tells nobody. "unavailable": it doesn't know, for now. */
export class PositionFailure extends Error {
  constructor(readonly reason: 'refused' | 'switched-off' | 'unavailable') {
    super(`The position is ${reason}`);
    this.name = 'PositionFailure';
  }
}
