/** Properties of what holds a field and its buttons: a press on a button leaves the field its keyboard. Android does so anyway. */
export const keptFocus: object | undefined = undefined;
