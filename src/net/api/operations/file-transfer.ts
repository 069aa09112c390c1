export const fileTransferOperations = {};
