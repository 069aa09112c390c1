import type { ServerClient } from '../client/server-client';

export const contactAndDeviceOperations = {
  /** Binds the device token to the profile: the server doesn't know it before. */
  register(this: ServerClient, publicKey: string, invite: string): Promise<unknown> {
    return this.request('/api/register', { publicKey, invite, token: this.token });
  },

  /** `register` by a contact's invitation. The receipt is sealed for that contact. */
  enroll(
    this: ServerClient,
    publicKey: string,
    enrollment: string,
    name: string,
    inviter?: string,
    receipt?: string,
  ): Promise<unknown> {
    const { mode, token } = this;
    return this.request('/api/enroll', { publicKey, enrollment, name, inviter, receipt, mode, token });
  },
};
