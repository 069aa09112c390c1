export const callOperations = {};
