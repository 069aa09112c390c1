import { useLayoutEffect, useRef, useState } from 'react';

/**
 * One function for the life of a component that calls the newest `handler`. Screens make their handlers anew at every
 * drawing; with a steady one, what is below isn't drawn again for that.
 */
export function useSteadyHandler<Values extends unknown[], Result>(
  handler: (...values: Values) => Result,
): (...values: Values) => Result {
  const latest = useRef(handler);
  useLayoutEffect(() => {
    latest.current = handler;
  });
  return useState(
    () =>
      (...values: Values) =>
        latest.current(...values),
  )[0];
}
