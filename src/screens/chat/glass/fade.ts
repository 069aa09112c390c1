/** How what gives way to the timeline fades. */
export const fade = { opacity: 0.35, ms: 140 };
