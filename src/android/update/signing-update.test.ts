import { beforeEach, expect, test, vi } from 'vitest';
import type { SigningUpdaterModule } from '@/native/signing-updater';
import { SIGNING_CERTIFICATES } from '@/net/deployment';
import { SigningUpdateController } from './signing-update-controller';
import { signingUpdateSnapshot } from './updater-state';

const { old, new: fresh } = SIGNING_CERTIFICATES;
const installed = {
  ...{ stage: 'transition', sdk: 34, packageName: 'app.roda.messenger', versionCode: 7, versionName: '1.2' },
  currentCertificateSha256: [fresh],
  historyCertificateSha256: [old, fresh],
};
const state = {
  ...{ available: true, revision: 7, busy: false, phase: 'ready', resumable: true, installed },
  ...{ canCheck: true, canPrepare: false, canInstall: true, canOpenInstallPermission: false },
};

test.each<[string, object]>([
  ['another package', { installed: { ...installed, packageName: 'app.other' } }],
  ['another history of keys', { installed: { ...installed, historyCertificateSha256: [fresh, old] } }],
  ['a final phase before the end', { phase: 'complete' }],
  ['the end in another phase', { installed: { ...installed, stage: 'final', historyCertificateSha256: [fresh] } }],
  ['an impossible progress', { progress: 1.2 }],
  ['a code that is none', { errorCode: 'failed!' }],
])('a state with %s counts for nothing', (_name, change) => {
  expect(signingUpdateSnapshot(state)).toEqual(state);
  expect(signingUpdateSnapshot({ ...state, ...change })).toBeUndefined();
});

let tell: (state: unknown) => void;
let finish: (state: unknown) => void;
const updater = {
  getState: vi.fn(async (): Promise<unknown> => state),
  install: vi.fn(() => new Promise(resolve => (finish = resolve))),
  addListener: (_event: string, listener: typeof tell) => {
    tell = listener;
    return { remove() {} };
  },
};
beforeEach(() => vi.clearAllMocks());

test('one step is done at a time, none during a call, and old news changes nothing', async () => {
  let isBlocked = true;
  const controller = new SigningUpdateController(updater as unknown as SigningUpdaterModule, () => isBlocked);
  const detach = controller.attach();
  await vi.waitFor(() => expect(controller.snapshot().snapshot).toEqual(state));
  await controller.act('install');
  expect(updater.install).not.toHaveBeenCalled();
  isBlocked = false;
  const steps = [controller.act('install'), controller.act('install'), controller.act('prepare')];
  expect(updater.install).toHaveBeenCalledOnce();
  tell({ ...state, revision: 6, phase: 'error' });
  expect(controller.snapshot()).toMatchObject({ working: 'install', snapshot: { phase: 'ready' } });
  detach();
  finish(state);
  await Promise.all(steps);
  controller.attach();
  expect(controller.snapshot().working).toBeUndefined();
});

test('what the updater can not tell offers no step', async () => {
  const controller = new SigningUpdateController(updater as unknown as SigningUpdaterModule);
  updater.getState.mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce({ ...state, installed: {} });
  controller.attach();
  await vi.waitFor(() => expect(controller.snapshot().errorCode).toBe('UPDATER_UNAVAILABLE'));
  await controller.refresh();
  expect(controller.snapshot()).toMatchObject({ snapshot: undefined, errorCode: 'INVALID_NATIVE_STATE' });
});
