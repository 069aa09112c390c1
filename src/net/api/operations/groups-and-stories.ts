export const groupAndStoryOperations = {};
