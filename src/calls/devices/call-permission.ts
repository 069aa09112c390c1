let asking = 0;
let endedOutOfSight = false;

/**
 * The system's question for a permission covers the app: what that does to the app's state is no trip to the
 * background. `visible` is whether the app is in sight now, and for the function given back, when the answer came.
 */
export function beginCallPermission(visible: boolean): (visible: boolean) => void {
  if (visible) endedOutOfSight = false;
  asking++;
  let isOver = false;
  return visibleAfter => {
    if (isOver) return;
    isOver = true;
    asking--;
    if (!visibleAfter) endedOutOfSight = true;
  };
}

/** Whether this change of the app's state, to "active" or away from it, belongs to such a question. */
export function callPermissionTransition(active: boolean): boolean {
  const belongs = asking > 0 || endedOutOfSight;
  if (active) endedOutOfSight = false;
  return belongs;
}
