export const streamingVideoOperations = {};
