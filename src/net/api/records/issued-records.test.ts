import { expect, test } from 'vitest';
import { initialRoutingSdp } from '@/model/calls/ice-signal';
import { RIVU_INSTALL_ORIGIN } from '@/net/deployment';
import { parseCallRoutingPolicy } from './call-routing';
import {
  nativeInvitationMessage,
  nativeInvitationsAvailable,
  nativeStaticInvitationMessage,
  parseNativeInvitations,
} from './install-invitations';
import { parseAppleAdminRelease, parseAppleAdminRequests } from './iphone-installs';
import { parseMediaQualitySettings } from './media-quality';
import {
  parseModerationAlerts,
  parseModerationDetail,
  parseModerationJournal,
  parseModerationPage,
  parseModerationReceipt,
  parseModerationRequest,
  parseModerationReview,
} from './moderation';
import {
  parseAdminQualityAccess,
  parseQualityAccess,
  parseQualityAccessBatch,
  parseQualityAccessChanges,
  parseQualityAccessSnapshot,
} from './quality-access';
import { parseStoryQuality } from './story-quality';
import { parseFilePolicy, parsePersonalizedUsers, parseUserPolicies } from './user-policies';
import { parseVoicePolicy } from './voice-policy';

const key = 'ab'.repeat(32);
const id = 'cd'.repeat(16);
const person = { publicKey: key, accountId: id, login: 'anna', name: 'Anna' };
const about = { reporter: person, target: { ...person, publicKey: 'ef'.repeat(32) }, reason: 'spam', text: 'Again.' };
const group = { groupId: id, groupTitle: 'Friends' };
const cursor = { nextCursor: 'next' };

const limits = {
  version: 1,
  revision: 1,
  ordinary: { audioKbps: 48, videoKbps: 900 },
  dedicated: { audioKbps: 64, videoKbps: 2500 },
};
const change = { publicKey: key, revision: 4, dedicated: true };
const overrides = { photo: 'high', video: '480p', maxFileBytes: 5 };
const userPolicies = {
  version: 1,
  publicKey: key,
  revision: 2,
  overrides: { ...overrides, video: null },
  defaults: {
    media: { version: 1, revision: 5, photo: 'standard', video: '720p' },
    files: { version: 1, revision: 1, maxFileBytes: 20_971_520 },
  },
  effective: {
    media: { version: 1, revision: 7, photo: 'high', video: '720p' },
    files: { version: 1, revision: 3, maxFileBytes: 5 },
  },
  customized: true,
};
const invitations = {
  version: 1,
  revision: 1,
  enabled: true,
  messageRu: 'Привет',
  messageEn: 'Hello',
  appStoreUrl: 'a',
  googlePlayUrl: 'g',
  invitationUrl: 'r',
  invitationUrlEn: 'e',
};
const report = {
  id,
  ...group,
  ...about,
  createdAt: 1,
  updatedAt: 2,
  status: 'open',
  occurrences: 1,
  lastText: 'And again.',
  note: '',
  reviewedBy: person,
  reviewedAt: 3,
};
const detail = {
  report,
  submissions: [{ id, createdAt: 1, text: 'Again.', seq: 0 }],
  ...cursor,
  reviews: [{ seq: 0, status: 'resolved', createdAt: 3, note: '', reviewer: person }],
};
const association = { role: 'author', publicKey: key, accountId: id };
const journalItem = {
  id,
  reportId: id,
  ...group,
  createdAt: 1,
  ...about,
  seq: 0,
  status: 'open',
  associations: [key],
  associationDetails: [association],
};
const journal = {
  format: 'rivu-moderation-journal-v1',
  retentionDays: 30,
  exportedAt: 1,
  until: '12',
  ...cursor,
  items: [journalItem],
};
const install = {
  requestId: key,
  createdAt: '2026-01-01T00:00:00Z',
  expiresAt: '2026-01-02T00:00:00Z',
  receivedAt: '2026-01-01T00:00:00Z',
  state: 'received',
  udid: '0000ABCD-0123456789ABCDEF',
  product: 'iPhone',
  osVersion: '26.1',
  status: 'ready',
  note: 'Anna',
  revision: 0,
  updatedAt: '2026-01-01T00:00:00Z',
  includedInCurrentBuild: true,
  identityVerified: false,
};
const release = {
  available: true,
  releaseId: 'r-1',
  title: 'Rivu',
  version: '1',
  build: '2',
  publishedAt: '2026-01-01T00:00:00Z',
  bundleId: 'app',
  minimumIOS: '17',
  profileExpiresAt: '2027-01-01T00:00:00Z',
  distribution: 'ad-hoc',
  apnsEnvironment: 'production',
  sha256: key,
  bytes: 1,
  registeredDeviceCount: 1,
  requiresDeviceRegistration: true,
  requiresDeveloperMode: false,
  downloadUrl: '/apple/releases/r-1.ipa',
  manifestUrl: '/apple/manifest.plist',
  installUrl: `itms-services://?action=download-manifest&url=${encodeURIComponent(`${RIVU_INSTALL_ORIGIN}/apple/manifest.plist`)}`,
};
const releases = {
  version: 1,
  release,
  registeredDeviceUdids: [install.udid],
  candidates: [release],
  invalidCandidateCount: 0,
};

type Parse = (value: unknown) => unknown;
const parseBatch: Parse = value => parseQualityAccessBatch(value, [change]);

/** Of each kind: what parses it, its failure, a whole record, and the members that may be null or anything. */
const kinds: [name: string, parse: Parse, failure: string, sound: object, free?: string][] = [
  [
    'quality access',
    parseQualityAccessSnapshot,
    'Неверные настройки доступа',
    { version: 1, revision: 4, dedicated: true, limits },
  ],
  ['change of quality access', value => parseQualityAccessChanges([value])[0], 'Неверные настройки доступа', change],
  [
    'changed quality access',
    parseBatch,
    'Неверные настройки доступа',
    { version: 1, items: [{ publicKey: key, version: 1, revision: 5, dedicated: true }] },
  ],
  ['media quality', parseMediaQualitySettings, 'Неверные настройки качества фото', userPolicies.defaults.media],
  [
    'story quality',
    parseStoryQuality,
    'Неверные настройки качества историй',
    { version: 1, revision: 1, photo: '1280', video: '480p' },
  ],
  ['policies of a user', parseUserPolicies, 'Неверные', userPolicies],
  [
    'personalized users',
    parsePersonalizedUsers,
    'Неверные персональные',
    { items: [{ publicKey: key, login: 'anna', revision: 1, overrides }] },
    'photo video maxFileBytes',
  ],
  [
    'voice policy',
    parseVoicePolicy,
    'Неверная настройка качества голоса',
    { version: 1, revision: 1, locked: false, bitrate: 48 },
  ],
  [
    'call routing',
    parseCallRoutingPolicy,
    'Неверная настройка маршрута',
    { version: 1, revision: 1, routing: 'direct-preferred' },
  ],
  [
    'invitations',
    parseNativeInvitations,
    'Не удалось загрузить настройки приглашений',
    invitations,
    'invitationUrl invitationUrlEn',
  ],
  [
    'complaint',
    parseModerationRequest,
    'Неверные данные жалобы',
    { id, groupId: id, groupEpoch: id, target: key, reason: 'other', text: 'Rude.\nTwice.' },
  ],
  ['receipt', parseModerationReceipt, 'Не удалось подтвердить', { id, duplicate: false }],
  ['decision', parseModerationReview, 'Неверные данные решения', { id, status: 'dismissed', note: '' }],
  ['complaints', parseModerationPage, 'Неверный ответ службы', { items: [report], ...cursor }, 'nextCursor'],
  [
    'alerts',
    parseModerationAlerts,
    'Неверный ответ службы',
    { threshold: 4, windowDays: 30, items: [{ target: person, authors: 4, lastAt: 1 }], ...cursor },
    'nextCursor',
  ],
  ['a complaint’s history', parseModerationDetail, 'Неверный ответ службы', detail, 'nextCursor'],
  ['journal of complaints', parseModerationJournal, 'Неверный ответ службы', journal, 'nextCursor'],
  [
    'requests for installs',
    parseAppleAdminRequests,
    'Сервер вернул неверные данные установки',
    { version: 1, requests: [install], total: 1, limit: 25, offset: 0 },
    'receivedAt product osVersion updatedAt',
  ],
  ['releases for iPhones', parseAppleAdminRelease, 'Сервер вернул неверные данные установки', releases],
];

/** Copies of a record in which one member, at any depth, has become something else. */
function* spoilt(record: object, free: readonly string[]): Generator<[member: string, record: object]> {
  for (const [member, value] of Object.entries(record)) {
    const put = (changed: unknown) =>
      Array.isArray(record)
        ? record.map((item, index) => (index === Number(member) ? changed : item))
        : { ...record, [member]: changed };
    if (free.includes(member)) continue;
    for (const wrong of [null, {}, [null], -1, 0.5, 2 ** 60]) if (wrong !== value) yield [member, put(wrong)];
    if (typeof value === 'object' && value !== null) {
      for (const [path, changed] of spoilt(value, free)) yield [`${member}.${path}`, put(changed)];
    }
  }
}

const reversed = (value: unknown): unknown =>
  typeof value !== 'object' || value === null || Array.isArray(value)
    ? value
    : Object.fromEntries(Object.entries(value).reverse());

test.each(kinds)(
  '%s: read whole and in order, or refused in plain words',
  (_name, parse, failure, sound, free = '') => {
    expect(JSON.stringify(parse(reversed(sound)))).toBe(JSON.stringify(sound));
    for (const hostile of [undefined, null, 0, 'text', [], {}, JSON.parse(`{"__proto__":${JSON.stringify(sound)}}`)]) {
      expect(() => parse(hostile), JSON.stringify(hostile)).toThrow(failure);
    }
    for (const [member, changed] of spoilt(sound, free.split(' '))) {
      expect(() => parse(changed), `${member} in ${JSON.stringify(changed)}`).toThrow(failure);
    }
  },
);

const media = userPolicies.defaults.media;
const story = { version: 1, revision: 1, photo: '2560', video: 'original' };
const voice = { version: 1, revision: 1, locked: true, bitrate: 64 };
const alerts = { threshold: 4, windowDays: 30, items: [] };
const complaint = { id, groupId: id, groupEpoch: id, target: key, reason: 'spam', text: 'Rude.' };
const installs = (requests: object[], page: object = {}) => ({
  version: 1,
  requests,
  total: 50,
  limit: 25,
  offset: 0,
  ...page,
});

test.each<[name: string, parse: Parse, value: object, isSound: boolean]>([
  ['the better quality before any change', parseQualityAccess, { version: 1, revision: 0, dedicated: true }, false],
  ['the usual quality before any change', parseQualityAccess, { version: 1, revision: 0, dedicated: false }, true],
  ['more than access', parseQualityAccess, { version: 1, revision: 1, dedicated: true, limits }, false],
  ['no changes', parseQualityAccessChanges, [], false],
  ['one account twice', parseQualityAccessChanges, [change, change], false],
  ['a chat photo by its size', parseMediaQualitySettings, { ...media, photo: '1280' }, false],
  ['one member too many', parseMediaQualitySettings, { ...media, more: 1 }, false],
  ['a story photo by a chat’s word', parseStoryQuality, { ...story, photo: 'high' }, false],
  ['a name that every object has', parseStoryQuality, { ...story, photo: 'constructor' }, false],
  ['another bit rate', parseVoicePolicy, { ...voice, bitrate: 50 }, false],
  ['20 MiB', parseFilePolicy, { version: 1, revision: 1, maxFileBytes: 20_971_520 }, true],
  ['a byte more', parseFilePolicy, { version: 1, revision: 1, maxFileBytes: 20_971_521 }, false],
  ['settings that differ in nothing', parseUserPolicies, { ...userPolicies, customized: false }, false],
  ['defaults that don’t add up', parseUserPolicies, { ...userPolicies, revision: 3 }, false],
  ['a status in a list', parseModerationReview, { id, status: ['open'], note: '' }, false],
  ['a decision of 4000 characters', parseModerationReview, { id, status: 'open', note: 'a'.repeat(4000) }, true],
  ['a decision with a bell in it', parseModerationReview, { id, status: 'open', note: '\x07' }, false],
  ['a complaint without words', parseModerationRequest, { ...complaint, text: ' \n' }, false],
  ['a long complaint with blanks', parseModerationRequest, { ...complaint, text: `${'a'.repeat(4000)} ` }, false],
  ['alerts without a next page', parseModerationAlerts, alerts, true],
  ['alerts by another measure', parseModerationAlerts, { ...alerts, threshold: 5 }, false],
  ['complaints that may go on', parseModerationPage, { items: [] }, false],
  ['a journal page of 501', parseModerationJournal, { ...journal, items: Array(501).fill(journalItem) }, false],
  ['a far end', parseModerationJournal, { ...journal, until: '1'.repeat(21) }, false],
  ['a note of 1000 emoji', parseAppleAdminRequests, installs([{ ...install, note: '🙂'.repeat(1000) }]), true],
  ['a note of 1001 letters', parseAppleAdminRequests, installs([{ ...install, note: 'a'.repeat(1001) }]), false],
  ['one request twice', parseAppleAdminRequests, installs([install, install]), false],
  ['more than the rest', parseAppleAdminRequests, installs([install], { offset: 50 }), false],
  ['an iPhone that proved itself', parseAppleAdminRequests, installs([{ ...install, identityVerified: true }]), false],
  ['a date that is none', parseAppleAdminRequests, installs([{ ...install, createdAt: '2026-99-01T' }]), false],
  [
    'a download from elsewhere',
    parseAppleAdminRelease,
    { ...releases, release: { ...release, downloadUrl: 'https://other.test/r-1.ipa' } },
    false,
  ],
  [
    'one iPhone in two spellings',
    parseAppleAdminRelease,
    {
      ...releases,
      release: { ...release, registeredDeviceCount: 2 },
      registeredDeviceUdids: [install.udid, install.udid.toLowerCase()],
    },
    false,
  ],
  [
    'a release to come',
    parseAppleAdminRelease,
    { version: 1, release: { available: false, requiresDeviceRegistration: true }, registeredDeviceUdids: [] },
    true,
  ],
  ['one candidate twice', parseAppleAdminRelease, { ...releases, candidates: [release, release] }, false],
])('%s', (_name, parse, value, isSound) => {
  if (isSound) expect(parse(value)).toMatchObject(value);
  else expect(() => parse(value)).toThrow(/^[А-Я]/);
});

test('the server’s answer has exactly the accounts that were changed, as they were wanted', () => {
  const item = { publicKey: key, version: 1, revision: 5, dedicated: true };
  const answer = (...items: object[]) => parseQualityAccessBatch({ version: 1, items }, [change]);
  expect(answer({ ...item, revision: 4 }).items[0]!.revision).toBe(4);
  for (const wrong of [{ revision: 3 }, { revision: 6 }, { dedicated: false }, { publicKey: 'ef'.repeat(32) }]) {
    expect(() => answer({ ...item, ...wrong })).toThrow('Неверные настройки доступа');
  }
  const both = [change, { ...change, publicKey: 'ef'.repeat(32) }];
  expect(() => parseQualityAccessBatch({ version: 1, items: [item, item] }, both)).toThrow('Неверные настройки');
});

test('an account in an administrator’s list keeps all that else is known of it', () => {
  const row = { login: 'anna' };
  expect(parseAdminQualityAccess(row)).toEqual({ ...row, dedicatedClient: false, qualityRevision: 0 });
  const known = { ...row, dedicatedClient: true, qualityRevision: 3 };
  expect(parseAdminQualityAccess(known)).toEqual(known);
  expect(() => parseAdminQualityAccess({ ...row, dedicatedClient: true })).toThrow('Неверные настройки доступа');
});

test('a first offer names the relay alone', () => {
  const offer = (own: string, port: number, ...direct: string[]) => [
    'v=0',
    `c=IN IP4 ${own}`,
    ...direct,
    `a=candidate:1 1 udp 9 192.0.2.1 5 typ relay raddr ${own} rport ${port} generation 0`,
    'a=candidate:2 typ relay',
    '',
  ];
  const dropped = [
    'a=candidate:3 typ host',
    'a=candidate:4 typ srflx',
    'a=candidate:5 typ relayed',
    'a=end-of-candidates',
  ];
  expect(initialRoutingSdp(offer('203.0.113.7', 4000, ...dropped).join('\n'))).toBe(offer('0.0.0.0', 0).join('\r\n'));
});

test('the app is recommended in the language of the interface, with the links that there are', () => {
  const settings = parseNativeInvitations({ ...invitations, invitationUrlEn: undefined, appStoreUrl: '' });
  expect(nativeStaticInvitationMessage(settings, 'ru')).toBe('Я пользуюсь мессенджером Rivu. Присоединяйся\nr');
  expect(nativeStaticInvitationMessage(settings, 'de')).toBe('Ich nutze den Messenger Vodudi. Mach mit\n');
  expect(nativeInvitationMessage(settings, 'fr')).toBe('Hello\n\nGoogle Play: g');
  expect(nativeInvitationsAvailable(settings)).toBe(true);
  expect(nativeInvitationsAvailable({ ...settings, enabled: false })).toBe(false);
});
