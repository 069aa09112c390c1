import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';

/** Somebody who is signed in has to type their password once more. */
export type SignInOffer = {
  /** Why, still to be translated. */
  readonly reason: string;
  /** Asks for the password. */
  readonly accept: () => void;
};

const listeners = createListeners();
let offer: SignInOffer | undefined;

export function offerSignIn(next: SignInOffer | undefined): void {
  offer = next;
  listeners.notify();
}

const current = () => offer;

export const useSignInOffer = (): SignInOffer | undefined => useSyncExternalStore(listeners.add, current);
