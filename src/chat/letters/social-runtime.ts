import { createListeners } from '@/basics/listeners';
import type { WatchedRecord } from '@/basics/use-part';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { SocialState } from '@/model/letters/social-state';
import type { Messenger } from '../personal/messenger/messenger';
import { reconcileTogether } from './reconcile';

/** What screens have of the letters of the open profile. It is replaced with every change. */
export type SocialRuntimeState = {
  /** Those that are there to be seen, in the order in which they came. */
  readonly letters: readonly SocialLetter[];
  /** Whose letters these are; nobody's before they were read. */
  readonly letterOwner: string | undefined;
  /** Of how many the home screen has to tell, by contact. */
  readonly envelopeCounts: ReadonlyMap<string, number>;
  /** What the server last said of those that two people open together. */
  readonly state: SocialState;
  /** The server answers. */
  readonly online: boolean;
  /** What went wrong last, in Russian. */
  readonly error: string;
  /** The window of the letters is open. The selection says where it begins. */
  readonly visible: boolean;
  /** Rises each time it is opened, also from within: it begins anew then. */
  readonly visit: number;
  readonly selectedPeer: string | undefined;
  /** By its `socialLetterRef`. */
  readonly selectedLetter: string | undefined;
  readonly selectedSection: SocialLetter['mode'] | undefined;
};

const NOTHING: SocialRuntimeState = {
  letters: [],
  letterOwner: undefined,
  envelopeCounts: new Map(),
  state: { serverTime: 0, intents: [], matches: [], sessions: [] },
  online: false,
  error: '',
  visible: false,
  visit: 0,
  selectedPeer: undefined,
  selectedLetter: undefined,
  selectedSection: undefined,
};

const listeners = createListeners();
let current = NOTHING;

export const socialRuntime: WatchedRecord<SocialRuntimeState> = { current: () => current, watch: listeners.add };

/** Tells the screens what is new; without anything, that there are no letters any more. */
export function changeSocial(news: Partial<SocialRuntimeState> = NOTHING): void {
  current = { ...current, ...news };
  listeners.notify();
}

/** Opens the window of the letters: at a letter, else at a section, else at its beginning. */
export function openSocial(peer?: string, letter?: string, section?: SocialLetter['mode']): void {
  const visit = current.visit + 1;
  changeSocial({ visible: true, visit, selectedPeer: peer, selectedLetter: letter, selectedSection: section });
}

export function closeSocial(): void {
  if (current.visible) changeSocial({ visible: false });
}

/** Takes in what the server says of letters that two people open together, whoever has asked it. */
export async function applySocialState(hub: Messenger, state: SocialState): Promise<void> {
  // An answer may be overtaken by a later one.
  if (!hub.closed && state.serverTime >= current.state.serverTime) changeSocial({ state, online: true, error: '' });
  await reconcileTogether(hub.identity!, state);
}
