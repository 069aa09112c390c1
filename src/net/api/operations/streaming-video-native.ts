/**
 * An empty set of operations: spreading it into an object adds nothing.
 */
export const nativeStreamingVideoOperations = {};
