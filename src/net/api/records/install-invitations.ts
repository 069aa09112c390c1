import { isIntegerWithin, isRecord } from '@/basics/record-checks';

/** With what a user recommends the app to somebody who doesn't have it. A link that isn't set is empty. */
export type NativeInvitationSettings = {
  version: 1;
  revision: number;
  enabled: boolean;
  messageRu: string;
  messageEn: string;
  appStoreUrl: string;
  googlePlayUrl: string;
  /** Where the app is installed from, for the Russian interface and for all others. */
  invitationUrl: string;
  invitationUrlEn: string;
};

export function parseNativeInvitations(value: unknown): NativeInvitationSettings {
  if (isRecord(value)) {
    const { version, revision, enabled, messageRu, messageEn, appStoreUrl, googlePlayUrl } = value;
    if (
      version === 1 &&
      isIntegerWithin(revision, 1) &&
      typeof enabled === 'boolean' &&
      typeof messageRu === 'string' &&
      typeof messageEn === 'string' &&
      typeof appStoreUrl === 'string' &&
      typeof googlePlayUrl === 'string'
    ) {
      return {
        version,
        revision,
        enabled,
        messageRu,
        messageEn,
        appStoreUrl,
        googlePlayUrl,
        invitationUrl: textOrNone(value.invitationUrl),
        invitationUrlEn: textOrNone(value.invitationUrlEn),
      };
    }
  }
  throw new Error('Не удалось загрузить настройки приглашений.');
}

function textOrNone(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
