export const envelopeSessionOperations = {};
