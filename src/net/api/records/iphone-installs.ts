import { areDistinct, codePointLength, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { RIVU_INSTALL_ORIGIN } from '@/net/deployment';
import { fieldReaders, hasControlCharacters } from './field-readers';

/** How far an administrator has come with a request. */
export const APPLE_ADMIN_STATUSES = ['pending', 'registered', 'preparing', 'ready'] as const;
const STATES = ['pending', 'expired', 'received'] as const;
const DISTRIBUTIONS = ['development', 'ad-hoc'] as const;
const PUSH_ENVIRONMENTS = ['sandbox', 'production'] as const;

/** Somebody wants the app on an iPhone. `state` tells whether the device's identifier has arrived. */
export type AppleAdminRequest = {
  requestId: string;
  createdAt: string;
  expiresAt: string;
  receivedAt: string | null;
  state: (typeof STATES)[number];
  udid: string | null;
  product: string | null;
  osVersion: string | null;
  status: (typeof APPLE_ADMIN_STATUSES)[number];
  note: string;
  revision: number;
  updatedAt: string | null;
  includedInCurrentBuild: boolean;
  identityVerified: false;
};

export type AppleAdminRequests = {
  version: 1;
  requests: AppleAdminRequest[];
  total: number;
  limit: number;
  offset: number;
};

export type AppleAvailableRelease = {
  available: true;
  releaseId: string;
  title: string;
  version: string;
  build: string;
  publishedAt: string;
  bundleId: string;
  minimumIOS: string;
  profileExpiresAt: string;
  distribution: (typeof DISTRIBUTIONS)[number];
  apnsEnvironment: (typeof PUSH_ENVIRONMENTS)[number];
  sha256: string;
  bytes: number;
  registeredDeviceCount: number;
  requiresDeviceRegistration: true;
  requiresDeveloperMode: boolean;
  downloadUrl: string;
  manifestUrl: string;
  installUrl: string;
};

export type AppleRelease = AppleAvailableRelease | { available: false; requiresDeviceRegistration: true };

/** The current release, and the ones that could take its place. */
export type AppleAdminRelease = {
  version: 1;
  release: AppleRelease;
  registeredDeviceUdids: string[];
  candidates: AppleAvailableRelease[];
  invalidCandidateCount: number;
};

const MANIFEST = '/apple/manifest.plist';
const INSTALL_URL = `itms-services://?action=download-manifest&url=${encodeURIComponent(RIVU_INSTALL_ORIGIN + MANIFEST)}`;
const MOST_DEVICES = 200;

const refusal = () => new Error('Сервер вернул неверные данные установки iPhone. Повторите загрузку.');
const { checked, record, key, integer, oneOf, list } = fieldReaders(refusal);
const text = (value: unknown) => checked(value, value => isPlainText(value, 0, 160));
const name = (value: unknown) => checked(value, value => isPlainText(value, 1, 160));
const date = (value: unknown) => checked(value, isDate);
const deviceId = (value: unknown) => checked(value, isDeviceId);
const orNull = <Value>(value: unknown, parse: (value: unknown) => Value) => (value === null ? null : parse(value));

export function parseAppleAdminRequest(value: unknown): AppleAdminRequest {
  const request = record(value);
  const parsed: AppleAdminRequest = {
    requestId: key(request.requestId),
    createdAt: date(request.createdAt),
    expiresAt: date(request.expiresAt),
    receivedAt: orNull(request.receivedAt, date),
    state: oneOf(request.state, STATES),
    udid: orNull(request.udid, deviceId),
    product: orNull(request.product, text),
    osVersion: orNull(request.osVersion, text),
    status: oneOf(request.status, APPLE_ADMIN_STATUSES),
    note: checked(request.note, value => isPlainText(value, 0, 2000)),
    revision: integer(request.revision),
    updatedAt: orNull(request.updatedAt, date),
    includedInCurrentBuild: oneOf(request.includedInCurrentBuild, [true, false]),
    identityVerified: oneOf(request.identityVerified, [false]),
  };
  if (codePointLength(parsed.note) > 1000 || (parsed.includedInCurrentBuild && !parsed.udid)) throw refusal();
  return parsed;
}

export function parseAppleAdminRequests(value: unknown): AppleAdminRequests {
  const page = record(value);
  const total = integer(page.total);
  const limit = integer(page.limit, 1, 100);
  const offset = integer(page.offset, 0, 10_000);
  const requests = list(page.requests, parseAppleAdminRequest, within(total - offset, 0, limit));
  if (page.version !== 1 || !areDistinct(requests.map(({ requestId }) => requestId))) throw refusal();
  return { version: 1, requests, total, limit, offset };
}

export function parseAppleAdminRequestUpdate(value: unknown): { version: 1; request: AppleAdminRequest } {
  const { version, request } = record(value);
  if (version !== 1) throw refusal();
  return { version, request: parseAppleAdminRequest(request) };
}

export function parseAppleRelease(value: unknown): AppleRelease {
  const release = record(value);
  if (release.requiresDeviceRegistration !== true) throw refusal();
  return oneOf(release.available, [true, false])
    ? availableRelease(release)
    : { available: false, requiresDeviceRegistration: true };
}

export function parseAppleAdminRelease(value: unknown): AppleAdminRelease {
  const {
    version,
    release: current,
    registeredDeviceUdids,
    candidates: others = [],
    invalidCandidateCount = 0,
  } = record(value);
  const release = parseAppleRelease(current);
  const devices = list(registeredDeviceUdids, deviceId, MOST_DEVICES);
  const candidates = list(others, candidate => {
    const release = parseAppleRelease(candidate);
    if (!release.available) throw refusal();
    return release;
  });
  if (
    version !== 1 ||
    devices.length !== (release.available ? release.registeredDeviceCount : 0) ||
    !areDistinct(devices.map(device => device.toUpperCase())) ||
    !areDistinct(candidates.map(({ releaseId }) => releaseId))
  ) {
    throw refusal();
  }
  const invalid = integer(invalidCandidateCount);
  return { version, release, registeredDeviceUdids: devices, candidates, invalidCandidateCount: invalid };
}

function availableRelease(release: UnknownRecord): AppleAvailableRelease {
  const releaseId = checked(release.releaseId, isReleaseId);
  const distribution = oneOf(release.distribution, DISTRIBUTIONS);
  return {
    available: true,
    releaseId,
    title: name(release.title),
    version: name(release.version),
    build: name(release.build),
    publishedAt: date(release.publishedAt),
    bundleId: name(release.bundleId),
    minimumIOS: name(release.minimumIOS),
    profileExpiresAt: date(release.profileExpiresAt),
    distribution,
    apnsEnvironment: oneOf(release.apnsEnvironment, PUSH_ENVIRONMENTS),
    sha256: key(release.sha256),
    bytes: integer(release.bytes, 1, 2 ** 31),
    registeredDeviceCount: integer(release.registeredDeviceCount, 0, MOST_DEVICES),
    requiresDeviceRegistration: true,
    requiresDeveloperMode: oneOf(release.requiresDeveloperMode, [distribution === 'development']),
    // The links lead to programs that people install: no others than our own.
    downloadUrl: oneOf(release.downloadUrl, [`/apple/releases/${releaseId}.ipa`]),
    manifestUrl: oneOf(release.manifestUrl, [MANIFEST]),
    installUrl: oneOf(release.installUrl, [INSTALL_URL]),
  };
}

const isPlainText = (value: unknown, shortest: number, longest: number): value is string =>
  isTextWithin(value, shortest, longest) && !hasControlCharacters(value);

function isDate(value: unknown): value is string {
  return isPlainText(value, 1, 40) && /^\d{4}-\d{2}-\d{2}T/.test(value) && !Number.isNaN(Date.parse(value));
}

function isDeviceId(value: unknown): value is string {
  return typeof value === 'string' && /^([0-9a-f]{40}|[0-9a-f]{8}-[0-9a-f]{16})$/i.test(value);
}

function isReleaseId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._-]{0,95}$/i.test(value);
}
