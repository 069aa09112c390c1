import type { DeviceAuthentication } from './device-authentication';

/** The person at a test's phone, who answers as the test says. */
export const person = { hasScreenLock: true, answer: async () => true };

export const deviceAuthentication: DeviceAuthentication = {
  isEnrolled: async () => person.hasScreenLock,
  ask: () => person.answer(),
};
