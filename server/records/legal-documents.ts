/*
 * Holds the texts of three legal documents in two languages, works out which of them apply to
 * somebody, and checks that a submitted consent matches them. Both directions go through
 * `legalEdition`: it picks the documents and takes a digest over them, and `readConsent` builds
 * the same edition again from the submitted region and language to compare digests. A consent
 * therefore stops matching as soon as the texts or the selection change. Nothing is stored here:
 * the checked consent goes back to the caller.
 */
import { isRecord } from '@/basics/record-checks';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';

/**
 * `documents` is a record over these, so a further language won't compile without its texts.
 * `readConsent` lists the values by hand and has to grow along.
 */
type Language = 'ru' | 'en';
/**
 * Independent of the language: 'ru' with 'en' gives all three documents in English.
 */
type Region = 'ru' | 'eu';
/**
 * The digest is taken over the JSON of these objects, so the order of fields, documents and
 * paragraphs counts as much as the wording.
 */
type LegalDocument = { id: 'terms' | 'privacy' | 'data-consent'; title: string; paragraphs: string[] };

/** The edition that people agree to. Whoever runs a server for others puts their own documents here, and a new version. */
const VERSION = '2026-3';

// untranslated: each document stands here in both of its languages
const documents: Readonly<Record<Language, readonly LegalDocument[]>> = {
  en: [
    {
      id: 'terms',
      title: 'Terms of use',
      paragraphs: [
        'This is a sample for a server on your own machine. It binds nobody: whoever runs a server for other people writes their own terms.',
        'You may use the app to write to and call the people you know. Keep your password and your recovery key to yourself: the server can’t read your chats, and it can’t restore them for you either.',
        'You can delete your account at any time in the app.',
      ],
    },
    {
      id: 'privacy',
      title: 'Privacy notice',
      paragraphs: [
        'This is a sample for a server on your own machine.',
        'The server stores your login, your e-mail address or phone number, which accounts are connected, and a copy of your profile that only your password opens. Messages, calls and files pass through it encrypted; it forgets them once they have arrived.',
        'To show below a link in a chat what it leads to, the app tells the server the address of the page. The server opens the page itself, and forgets its address within an hour.',
        'With your account all of this is deleted. Only the record of your consent is kept for three more years.',
      ],
    },
    {
      id: 'data-consent',
      title: 'Consent to the processing of personal data',
      paragraphs: [
        'This is a sample for a server on your own machine.',
        'You agree that the server stores your login, e-mail address and phone number for as long as your account exists, so that you can sign in and get a new password.',
      ],
    },
  ],
  ru: [
    {
      id: 'terms',
      title: 'Пользовательское соглашение',
      paragraphs: [
        'Это образец для сервера на вашем собственном компьютере. Он никого ни к чему не обязывает: тот, кто открывает сервер для других людей, пишет свои условия.',
        'В приложении можно переписываться и созваниваться с теми, кого вы знаете. Никому не передавайте пароль и ключ восстановления: сервер не может прочитать вашу переписку, но и восстановить её за вас не может.',
        'Удалить аккаунт можно в приложении в любое время.',
      ],
    },
    {
      id: 'privacy',
      title: 'Политика конфиденциальности',
      paragraphs: [
        'Это образец для сервера на вашем собственном компьютере.',
        'Сервер хранит логин, e-mail или номер телефона, список связанных аккаунтов и копию профиля, которую открывает только ваш пароль. Сообщения, звонки и файлы проходят через него зашифрованными; после доставки он их забывает.',
        'Чтобы показать под ссылкой в чате, куда она ведёт, приложение сообщает серверу адрес страницы. Сервер сам открывает страницу и не позже чем через час забывает её адрес.',
        'Вместе с аккаунтом всё это удаляется. Только запись о вашем согласии хранится ещё три года.',
      ],
    },
    {
      id: 'data-consent',
      title: 'Согласие на обработку персональных данных',
      paragraphs: [
        'Это образец для сервера на вашем собственном компьютере.',
        'Вы соглашаетесь, что сервер хранит ваш логин, e-mail и номер телефона, пока существует аккаунт: они нужны, чтобы войти и получить новый пароль.',
      ],
    },
  ],
};

/** What somebody reads and agrees to before they register; nothing where no consent is asked. */
export function legalEdition(region: Region, language: Language, isAsked: boolean) {
  // Region 'ru' gets three documents, 'eu' the two without 'data-consent'. Where nothing is asked
  // the list is empty, and the digest is that of '[]' for every region and language.
  const shown = isAsked ? documents[language].filter(({ id }) => region === 'ru' || id !== 'data-consent') : [];
  return {
    version: VERSION,
    digest: digest(JSON.stringify(shown)),
    region,
    language,
    enabled: isAsked,
    ready: true,
    documents: shown,
  };
}

/** Which documents somebody agreed to. Only people in Russia are asked about their data in one of its own. */
export type Consent = { readonly region: Region; readonly language: Language; readonly dataConsent: boolean };

/** It must be the present edition, and all of it. */
export function readConsent(value: unknown): Consent {
  // Anything but a record is read as an empty one, so it ends in the refusal below and not in a
  // TypeError.
  const { region, language, ...consent } = isRecord(value) ? value : {};
  const isKnown = (region === 'ru' || region === 'eu') && (language === 'ru' || language === 'en');
  // An unknown language must not reach `documents[language]`, which would be undefined and throw
  // on `filter`.
  const edition = isKnown ? legalEdition(region, language, true) : undefined;
  // Only `true` itself counts as a yes, not 1 or 'true'. Without an edition a missing digest
  // equals undefined here, so `isKnown` has to be checked as well.
  const isGiven =
    consent.version === VERSION &&
    consent.digest === edition?.digest &&
    consent.terms === true &&
    consent.privacy === true &&
    (region === 'eu' || consent.dataConsent === true);
  if (!isKnown || !isGiven) throw new Refusal(409, 'Ознакомьтесь с документами и подтвердите согласие.');
  // For 'ru' this is true by now. For 'eu' it wasn't required, and anything but `true` becomes
  // false.
  return { region, language, dataConsent: consent.dataConsent === true };
}
