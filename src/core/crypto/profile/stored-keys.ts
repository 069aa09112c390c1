/** Where the profile store keeps its records: the journal in the key-value store, the others among the device's secrets. */
export const nativeSessionKeys = {
  session: 'roda.native-session.v1',
  pending: 'roda.native-session-pending.v1',
  journal: 'roda.native-profile-import.v1',
  registration: 'roda.native-registration.v1',
  legacy: 'roda.identity.v1',
} as const;

/** The profile's name and settings, in the key-value store. */
export const SETTINGS_KEY = 'roda.preferences.v1';

/** Where the settings of a signed-out profile wait while another one uses `SETTINGS_KEY`. */
export const keptSettingsKey = (publicKey: string) => `${SETTINGS_KEY}:${publicKey}`;

/** A profile's records that several modules read or write, in the key-value store. */
export const accountKey = (owner: string) => `roda.account.v1:${owner}`;
export const callsKey = (owner: string) => `roda.calls.v1:${owner}`;
export const contactsKey = (owner: string) => `roda.contacts.v1:${owner}`;
export const groupsKey = (owner: string) => `roda.groups.v1:${owner}`;
export const invitationProgressKey = (owner: string) => `roda.invitation-progress.v1:${owner}`;
export const lettersKey = (owner: string) => `roda.social-letters.v1:${owner}`;
export const serverAccessKey = (owner: string) => `roda.server-access.v1:${owner}`;

/** The history of a chat. The keys of what is stored beside it begin with this one. */
export const chatHistoryKey = (owner: string, peer: string) => `roda.history.v1:${owner}:${peer}:vps-relay`;
