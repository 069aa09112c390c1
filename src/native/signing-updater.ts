import { findNativeModule } from './find-module';

/** Moves the installed app to its new signing key. Every operation answers the updater's state, which the caller checks itself. */
export type SigningUpdaterModule = {
  getState(): Promise<unknown>;
  check(): Promise<unknown>;
  prepare(): Promise<unknown>;
  install(): Promise<unknown>;
  openInstallPermission(): Promise<unknown>;
  addListener(event: 'updaterChanged', listener: (state: unknown) => void): { remove(): void };
};

/** Null where there is nothing to update, as in a browser. */
export function signingUpdaterModule(): SigningUpdaterModule | null {
  return findNativeModule<SigningUpdaterModule>('RodaSigningUpdater');
}
