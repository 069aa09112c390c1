export const contactAndDeviceOperations = {};
