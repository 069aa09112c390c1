import { isRecord } from '@/basics/record-checks';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { reconcileContactRemovals } from '@/model/contacts/ended-pairings';
import { rememberTestingContactKeys } from '@/model/contacts/unshareable-contacts';
import type { ServerClient } from '../client/server-client';
import { type NativeInvitationSettings, parseNativeInvitations } from '../records/install-invitations';
import { type ReceptionPrivacy, receptionPrivacyReads } from '../records/presence-and-privacy';

/** Which published profile the device holds; revision -1 when it holds none. */
export type ProfileQuery = { peer: string; pairEpoch?: string | undefined; revision: number };

/** Replies pass unchanged where nothing else is said: their parsers stand where they are used. */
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

  createInvitation(this: ServerClient): Promise<unknown> {
    return this.request('/api/invitations', { mode: this.mode });
  },

  /** Carries a `receipt` once somebody has joined by the invitation. */
  invitationStatus(this: ServerClient, id: string): Promise<unknown> {
    return this.request(`/api/invitations?id=${encodeURIComponent(id)}`);
  },

  async getNativeInvitations(this: ServerClient): Promise<NativeInvitationSettings> {
    return parseNativeInvitations(await this.request('/api/native-invitations'));
  },

  /** The codes that connect two people. A code may name a pairing that the device hasn't heard of, so pairings are read first. */
  async contactCodes(this: ServerClient): Promise<unknown> {
    await this.syncContactRemovals();
    const reply = await this.request('/api/contact-codes');
    if (isRecord(reply) && reply.testingKeys !== undefined) rememberTestingContactKeys(reply.testingKeys);
    return reply;
  },

  createContactCode(this: ServerClient, id: string, name: string): Promise<unknown> {
    return this.request('/api/contact-codes/create', { id, name, automatic: true });
  },

  readyForContactCode(this: ServerClient, token: string, name: string): Promise<unknown> {
    return this.request('/api/contact-codes/ready', { token, name });
  },

  previewContactCode(this: ServerClient, code: string): Promise<unknown> {
    return this.request('/api/contact-codes/preview', { code });
  },

  async claimContactCode(this: ServerClient, code: string, name: string): Promise<unknown> {
    const reply = await this.request('/api/contact-codes/claim', { code, name, automatic: true });
    await this.syncContactRemovals();
    return reply;
  },

  decideContactCode(this: ServerClient, id: string, accept: boolean): Promise<unknown> {
    return this.request('/api/contact-codes/decide', { id, accept });
  },

  async addNativePhoneContact(this: ServerClient, phone: string, region?: string): Promise<unknown> {
    const reply = await this.request('/api/native/contacts/phone', { phone, region });
    await this.syncContactRemovals();
    return reply;
  },

  contactRemovals(this: ServerClient): Promise<unknown> {
    return this.request('/api/contacts/removals');
  },

  /** Brings the device's pairings in line with the server's, and deletes what is left of ended ones. */
  async syncContactRemovals(this: ServerClient): Promise<void> {
    const reply = await this.contactRemovals();
    // Whoever signed in meanwhile may know the same people, and must not lose their chats by this profile's list.
    this.bindOutboundOwner((await getIdentity()).publicKey);
    await reconcileContactRemovals(isRecord(reply) ? reply.items : undefined);
  },

  removeContact(this: ServerClient, peer: string, id: string): Promise<unknown> {
    return this.request('/api/contacts/remove', { peer, id });
  },

  contactProfiles(this: ServerClient, items: readonly ProfileQuery[]): Promise<unknown> {
    return this.request('/api/contacts/profiles', { items });
  },

  blocklist(this: ServerClient, signal?: AbortSignal): Promise<unknown> {
    return this.request('/api/blocks', undefined, { signal });
  },

  setBlocked(this: ServerClient, peer: string, blocked: boolean): Promise<unknown> {
    return this.request('/api/blocks', { peer, blocked });
  },

  /** What reception must know before it shows anything. `trace` gets the steps for the phone's diagnostics. */
  receptionPrivacy(this: ServerClient, trace?: (label: string) => void): ReceptionPrivacy {
    return receptionPrivacyReads(
      () => this.request('/api/contacts/removals?include=blocks'),
      () => this.blocklist(),
      trace,
    );
  },

  /** The support's card, where there is one. With a name support learns how to address the user. */
  helpContact(this: ServerClient, name?: string): Promise<unknown> {
    return this.request('/api/help/contact', name === undefined ? undefined : { name });
  },

  async connectSupport(this: ServerClient, name: string): Promise<unknown> {
    const reply = await this.request('/api/help/connect', { name });
    await this.syncContactRemovals();
    return reply;
  },

  /** The support answers with a message, and may have become a contact by it. */
  async cacheWarning(this: ServerClient, report?: object, signal?: AbortSignal): Promise<unknown> {
    const reply = await this.request('/api/help/cache-warning', report, { signal });
    await this.syncContactRemovals();
    return reply;
  },

  acceptAgreements(this: ServerClient, legal: object): Promise<unknown> {
    return this.request('/api/accounts/agreements', { legal });
  },

  announcements(this: ServerClient): Promise<unknown> {
    return this.request('/api/announcements');
  },

  ackAnnouncements(this: ServerClient, ids: readonly string[]): Promise<unknown> {
    return this.request('/api/announcements/ack', { ids });
  },

  /** The unread count that all devices of the account share: read, or with `change` moved on. */
  notificationBadge(this: ServerClient, installation: string, change?: object): Promise<unknown> {
    if (change) return this.request('/api/notifications/badge', { installation, ...change });
    return this.request(`/api/notifications/badge?${new URLSearchParams({ installation })}`);
  },

  pushKey(this: ServerClient): Promise<unknown> {
    return this.request('/api/push/key');
  },

  pushSubscription(this: ServerClient, subscription: object | null, peers: readonly string[] = []): Promise<unknown> {
    return this.request('/api/push/subscription', { subscription, peers });
  },

  nativeMessageStatus(this: ServerClient, environment?: string): Promise<unknown> {
    const query = environment === undefined ? '' : `?environment=${encodeURIComponent(environment)}`;
    return this.request(`/api/native/messages/status${query}`);
  },

  nativeMessageDevice(this: ServerClient, device: object): Promise<unknown> {
    return this.request('/api/native/messages/device', device);
  },

  nativeCallDevice(
    this: ServerClient,
    installation: string,
    token: string | null,
    environment: string,
  ): Promise<unknown> {
    return this.request('/api/native/calls/device', { installation, token, environment });
  },
};
