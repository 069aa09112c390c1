import type { DeviceAuthentication } from './device-authentication';

// A browser asks the device only for the sake of a passkey. Each question makes a new one in place of the last: with a
// kept one, whoever tidied up their passkeys could never enter again.
const PERSON = new TextEncoder().encode('rivu-entry');

/** Passkeys belong to names; a page opened by a bare number has none. */
const hasName = () => !/^[\d.]+$|^\[/.test(location.hostname);

export const deviceAuthentication: DeviceAuthentication = {
  isEnrolled: async () =>
    hasName() && ((await globalThis.PublicKeyCredential?.isUserVerifyingPlatformAuthenticatorAvailable()) ?? false),
  async ask({ title }) {
    try {
      const passkey = await navigator.credentials.create({
        publicKey: {
          challenge: crypto.getRandomValues(new Uint8Array(32)),
          rp: { name: title },
          user: { id: PERSON, name: title, displayName: title },
          pubKeyCredParams: [
            { type: 'public-key', alg: -7 },
            { type: 'public-key', alg: -257 },
          ],
          authenticatorSelection: { authenticatorAttachment: 'platform', userVerification: 'required' },
        },
      });
      return passkey !== null;
    } catch (error) {
      if (error instanceof DOMException && error.name === 'NotAllowedError') return false;
      throw error;
    }
  },
};
