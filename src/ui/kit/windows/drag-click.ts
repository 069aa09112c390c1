/** Called when a drag ends: in a browser a click on the control where it began would follow. */
export function ignoreClickOfDrag(): void {}
