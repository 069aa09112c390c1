// happy-dom leaves pageX and pageY at 0, where gestures read them.
for (const axis of ['X', 'Y'] as const) {
  Object.defineProperty(MouseEvent.prototype, `page${axis}`, {
    configurable: true,
    get(this: MouseEvent) {
      return this[`client${axis}`];
    },
  });
}
