export const connectionSpeedOperations = {};
