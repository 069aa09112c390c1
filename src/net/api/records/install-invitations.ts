import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import type { Language } from '@/core/i18n/language';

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

// untranslated: each language recommends the app in its own words, under the name that it has there
const STATIC_INVITATIONS: Readonly<Record<Language, string>> = {
  ru: 'Я пользуюсь мессенджером Rivu. Присоединяйся',
  en: 'I use Vodudi messenger. Join me',
  de: 'Ich nutze den Messenger Vodudi. Mach mit',
  fr: 'J’utilise la messagerie Vodudi. Rejoins-moi',
  it: 'Uso il messenger Vodudi. Unisciti a me',
};

/** Where the app of this language is installed from; empty when the server has no link. */
export function nativeStaticInvitationUrl(settings: NativeInvitationSettings, language: Language): string {
  return language === 'ru' ? settings.invitationUrl : settings.invitationUrlEn;
}

export function nativeStaticInvitationMessage(settings: NativeInvitationSettings, language: Language): string {
  return `${STATIC_INVITATIONS[language]}\n${nativeStaticInvitationUrl(settings, language)}`;
}

/** The server's own message with its links to the app stores. */
export function nativeInvitationMessage(settings: NativeInvitationSettings, language: Language): string {
  const { messageRu, messageEn, appStoreUrl, googlePlayUrl } = settings;
  return [
    language === 'ru' ? messageRu : messageEn,
    appStoreUrl && `App Store: ${appStoreUrl}`,
    googlePlayUrl && `Google Play: ${googlePlayUrl}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

export function nativeInvitationsAvailable(settings?: NativeInvitationSettings | null): boolean {
  return Boolean(settings?.enabled && (settings.appStoreUrl || settings.googlePlayUrl));
}
