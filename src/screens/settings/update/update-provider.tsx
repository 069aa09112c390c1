/*
 * Creates one update controller and shares it, its current state and whether a call is going on
 * with the screens below. The controller is attached while the provider is mounted and hears when
 * the app becomes active. Without an updater the children are drawn bare, and `useSigningUpdate`
 * gives `undefined`.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { SigningUpdateController, type SigningUpdateState } from '@/android/update/signing-update-controller';
import { type SigningUpdaterModule, signingUpdaterModule } from '@/native/signing-updater';
import { appState } from '@/platform/app-state';
import { useCallBusy, useMessengerSource } from '@/screens/shell/messenger-context';

type Update = {
  readonly controller: SigningUpdateController;
  readonly state: SigningUpdateState;
  /** A call goes on: nothing may be installed now. */
  readonly isBlocked: boolean;
};

const Context = createContext<Update | undefined>(undefined);

/** Nothing outside of the provider. */
export const useSigningUpdate = () => useContext(Context);

/** Gives the screens below it the update that moves the installed app to its new signing key, where it has an updater. */
export function AndroidSigningUpdateProvider({ children }: { children: ReactNode }) {
  // Held in state, so the choice below can't flip between draws, which would mount the children
  // anew.
  const [updater] = useState(signingUpdaterModule);
  return updater ? <SigningUpdate updater={updater}>{children}</SigningUpdate> : children;
}

export function SigningUpdate({ updater, children }: { updater: SigningUpdaterModule; children: ReactNode }) {
  const messenger = useMessengerSource();
  const isBlocked = useCallBusy();
  // The function asks the messenger at the moment it is called, while `isBlocked` is only as
  // recent as the last draw. Without a hub it answers that nobody is calling.
  const [controller] = useState(
    () => new SigningUpdateController(updater, () => !!messenger.current().hub?.calls.isCalling),
  );
  const state = useSyncExternalStore(controller.subscribe, controller.snapshot);
  useEffect(() => {
    const detach = controller.attach();
    const unwatch = appState.watch(state => {
      if (state === 'active') controller.foreground();
    });
    return () => {
      unwatch();
      detach();
    };
  }, [controller]);
  // An effect of its own: a call that begins or ends passes on the new value without detaching the
  // controller.
  useEffect(() => controller.setBlocked(isBlocked), [controller, isBlocked]);
  const value = useMemo(() => ({ controller, state, isBlocked }), [controller, state, isBlocked]);
  return <Context.Provider value={value}>{children}</Context.Provider>;
}
