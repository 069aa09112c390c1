export const dispatchGuardOperations = {};
