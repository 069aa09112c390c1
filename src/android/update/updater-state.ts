import { isHex, isIntegerWithin, isOneOf, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { SIGNING_CERTIFICATES } from '@/net/deployment';

const PACKAGE = 'app.roda.messenger';
/** Android 9: the first that knows a history of signing keys. */
const LOWEST_SDK = 28;

const STAGES = ['legacy', 'transition', 'final', 'unknown', 'unsupported'] as const;
const PHASES = [
  ...(['idle', 'checking', 'available', 'downloading', 'ready', 'permission-required'] as const),
  ...(['awaiting-confirmation', 'installing', 'complete', 'blocked', 'error'] as const),
] as const;

type Installed = {
  readonly stage: (typeof STAGES)[number];
  readonly sdk: number;
  readonly packageName: string;
  readonly versionCode: number;
  readonly versionName: string;
  readonly currentCertificateSha256: readonly string[];
  readonly historyCertificateSha256: readonly string[];
  readonly reason?: string;
};

/** How far the move of the installed app to its new signing key has come. */
export type SigningUpdateSnapshot = {
  readonly available: true;
  readonly revision: number;
  readonly busy: boolean;
  readonly phase: (typeof PHASES)[number];
  readonly canCheck: boolean;
  readonly canPrepare: boolean;
  readonly canInstall: boolean;
  readonly canOpenInstallPermission: boolean;
  /** An update was begun and can be finished. */
  readonly resumable: boolean;
  readonly errorCode?: string;
  /** From 0 to 1. */
  readonly progress?: number;
  readonly installed: Installed;
};

export type SigningUpdateAction = 'check' | 'prepare' | 'install' | 'openInstallPermission';

const FLAGS = {
  check: 'canCheck',
  prepare: 'canPrepare',
  install: 'canInstall',
  openInstallPermission: 'canOpenInstallPermission',
} as const;

export function signingUpdateActionAllowed(
  snapshot: SigningUpdateSnapshot | undefined,
  action: SigningUpdateAction,
  blocked = false,
): boolean {
  if (blocked || !snapshot || snapshot.busy || snapshot.installed.stage !== 'transition') return false;
  return snapshot[FLAGS[action]];
}

/** The updater's state, or nothing when any part of it is not as it must be: then no update may be offered. */
export function signingUpdateSnapshot(state: unknown): SigningUpdateSnapshot | undefined {
  if (!isRecord(state)) return undefined;
  const { available, revision, busy, phase, canCheck, canPrepare, canInstall, canOpenInstallPermission } = state;
  const { resumable, errorCode, progress } = state;
  const installed = parseInstalled(state.installed);
  if (
    !installed ||
    available !== true ||
    !isIntegerWithin(revision, 0) ||
    !isOneOf(phase, PHASES) ||
    typeof busy !== 'boolean' ||
    typeof canCheck !== 'boolean' ||
    typeof canPrepare !== 'boolean' ||
    typeof canInstall !== 'boolean' ||
    typeof canOpenInstallPermission !== 'boolean' ||
    typeof resumable !== 'boolean' ||
    !isCode(errorCode) ||
    !(progress === undefined || (typeof progress === 'number' && progress >= 0 && progress <= 1)) ||
    (phase === 'complete') !== (installed.stage === 'final')
  ) {
    return undefined;
  }
  return {
    ...{ available, revision, busy, phase, canCheck, canPrepare, canInstall, canOpenInstallPermission, resumable },
    ...(errorCode && { errorCode }),
    ...(progress !== undefined && { progress }),
    installed,
  };
}

function parseInstalled(value: unknown): Installed | undefined {
  if (!isRecord(value)) return undefined;
  const { stage, sdk, packageName, versionCode, versionName, reason } = value;
  const { currentCertificateSha256: current, historyCertificateSha256: history } = value;
  if (
    !isOneOf(stage, STAGES) ||
    !isIntegerWithin(sdk, 0) ||
    !isTextWithin(packageName, 0, 160) ||
    !isIntegerWithin(versionCode, 0) ||
    !isTextWithin(versionName, 0, 80) ||
    !isCertificateList(current) ||
    !isCertificateList(history) ||
    !isCode(reason)
  ) {
    return undefined;
  }
  const expected = expectedCertificates(stage);
  const isExpected =
    !expected ||
    (sdk >= LOWEST_SDK &&
      packageName === PACKAGE &&
      current.join() === expected.current.join() &&
      history.join() === expected.history.join());
  if (!isExpected) return undefined;
  return {
    ...{ stage, sdk, packageName, versionCode, versionName },
    currentCertificateSha256: [...current],
    historyCertificateSha256: [...history],
    ...(reason && { reason }),
  };
}

function expectedCertificates(stage: Installed['stage']): { current: string[]; history: string[] } | undefined {
  const { old, new: fresh } = SIGNING_CERTIFICATES;
  if (stage === 'legacy') return { current: [old], history: [old] };
  if (stage === 'transition') return { current: [fresh], history: [old, fresh] };
  if (stage === 'final') return { current: [fresh], history: [fresh] };
  return undefined;
}

function isCertificateList(value: unknown): value is string[] {
  return Array.isArray(value) && value.length <= 8 && value.every(digest => isHex(digest, 64));
}

function isCode(value: UnknownRecord[string]): value is string | undefined {
  return value === undefined || (typeof value === 'string' && /^([A-Z][A-Z0-9_]{0,63})?$/.test(value));
}
