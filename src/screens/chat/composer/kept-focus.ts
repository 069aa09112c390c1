/**
 * Properties of what holds a field or a button beside it: a press on the button leaves the field its keyboard. Android does so
 * anyway. Not for a button that opens a window: in there a browser would then ring the first control, as for the Tab key.
 */
export const keptFocus: object | undefined = undefined;
