/** Called when a drag ends: in a browser a click on the control where it began would follow. */
export function ignoreClickOfDrag(): void {}

/**
 * Called when a window opens or closes, and when a page takes the place of another: in a browser the finger that held
 * something long, or the second half of a double click, would press what has appeared in that place.
 */
export function ignoreClicksFromBefore(): void {}
