/** Properties of a view that lies below another one of the same window: nobody reaches it. `inert` is the browser's word. */
export const covered = {
  accessibilityElementsHidden: true,
  importantForAccessibility: 'no-hide-descendants',
  'aria-hidden': true,
  inert: true,
} as const;

/** Goes with `covered`: fingers pass through as well. */
export const coveredStyle = { pointerEvents: 'none' } as const;
