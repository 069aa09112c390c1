import { View } from 'react-native';
import { SIGNING_CERTIFICATES } from '@/net/deployment';
import { AndroidSigningUpdateNotice } from '@/screens/settings/update/update-notice';
import { AndroidSigningUpdatePanel } from '@/screens/settings/update/update-panel';
import { SigningUpdate } from '@/screens/settings/update/update-provider';
import type { GalleryEntry } from '../entries';

const { old, new: fresh } = SIGNING_CERTIFICATES;

function stateOf(stage: string, phase: string, history: string[], more: object = {}) {
  const installed = {
    ...{ stage, sdk: 34, packageName: 'app.roda.messenger', versionCode: 7, versionName: '1.2' },
    ...{ currentCertificateSha256: history.slice(-1), historyCertificateSha256: history },
  };
  return {
    ...{ available: true, revision: 1, busy: false, phase, resumable: false, installed },
    ...{ canCheck: true, canPrepare: false, canInstall: false, canOpenInstallPermission: false },
    ...more,
  };
}

const states = [
  stateOf('legacy', 'idle', [old]),
  stateOf('transition', 'available', [old, fresh], { canPrepare: true, resumable: true }),
  stateOf('transition', 'downloading', [old, fresh], { busy: true, progress: 0.4 }),
  stateOf('transition', 'error', [old, fresh], { canInstall: true, errorCode: 'INSTALL_NOT_COMPLETED' }),
  stateOf('final', 'complete', [fresh]),
  undefined,
];

const updaters = states.map(state => {
  const answer = async () => state;
  const steps = { check: answer, prepare: answer, install: answer, openInstallPermission: answer };
  return { ...steps, getState: answer, addListener: () => ({ remove() {} }) };
});

export const entry: GalleryEntry = {
  title: 'Signing-key update',
  draw: () => (
    <View style={{ gap: 16 }}>
      {updaters.map((updater, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change
        <SigningUpdate key={place} updater={updater}>
          <AndroidSigningUpdateNotice onOpen={() => {}} />
          <AndroidSigningUpdatePanel />
        </SigningUpdate>
      ))}
    </View>
  ),
};
