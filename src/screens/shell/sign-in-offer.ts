import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';

/** Asks somebody who is signed in, and whom the server no longer knows, for their password. */
type SignInOffer = () => void;

const listeners = createListeners();
let offer: SignInOffer | undefined;

export function offerSignIn(next: SignInOffer | undefined): void {
  offer = next;
  listeners.notify();
}

const current = () => offer;

export const useSignInOffer = (): SignInOffer | undefined => useSyncExternalStore(listeners.add, current, current);
