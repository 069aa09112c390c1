export const secureRelayOperations = {};
