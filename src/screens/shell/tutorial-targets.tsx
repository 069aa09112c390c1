import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useSyncExternalStore,
} from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { createListeners } from '@/basics/listeners';
import type { TutorialHintId } from '@/model/tutorial/tutorial-preference';
import { beginTutorialSession, hintsEnabled, tutorialSnapshot, watchTutorial } from '@/model/tutorial/tutorial-store';

/** A control on the screen that a hint can point at. */
export type TutorialNode = Pick<View, 'measureInWindow'>;
type Registration = { readonly id: string; readonly order: number; readonly frame?: Frame | undefined };
/** What the control scrolls in. */
type Frame = RefObject<TutorialNode | null>;
type TargetKind = 'story' | 'contacts' | 'call' | 'reel' | 'together';

const hintOfKind: { readonly [kind in TargetKind]: TutorialHintId } = {
  story: 'story',
  contacts: 'contact',
  call: 'contact',
  reel: 'reel',
  together: 'chat-actions',
};

const targets = new Map<TutorialNode, Registration>();
const listeners = createListeners();
let revision = 0;

function changed(): void {
  revision++;
  listeners.notify();
}

/** What hints can point at now: first who came first. A newer registration has the higher `order`. */
export const tutorialTargets: ReadonlyMap<TutorialNode, Registration> = targets;

export function useTutorialTargets(): number {
  return useSyncExternalStore(listeners.add, targetsRevision);
}
const targetsRevision = () => revision;

let registrations = 0;

/** Offers a control to the hint `id`, or to that of a kind. Gives back the function that takes it away again. */
export function registerTutorialTarget(node: TutorialNode, id: string, frame?: Frame): () => void {
  const hint = Object.hasOwn(hintOfKind, id) ? hintOfKind[id as TargetKind] : id;
  const registration = { id: hint, order: ++registrations, frame };
  targets.set(node, registration);
  changed();
  return () => {
    if (targets.get(node) !== registration) return;
    targets.delete(node);
    changed();
  };
}

const FrameContext = createContext<Frame | undefined>(undefined);

/** Fills its parent. Hints pass by what has scrolled out of it. */
export function TutorialFrame({ children }: { children: ReactNode }) {
  const frame = useRef<View>(null);
  return (
    <FrameContext.Provider value={frame}>
      <View ref={frame} collapsable={false} style={styles.frame}>
        {children}
      </View>
    </FrameContext.Provider>
  );
}

/** For the `ref` of the control that the hint `id` speaks of. */
export function useTutorialTarget(id: string | undefined, enabled = true): (node: TutorialNode | null) => void {
  const release = useRef<() => void>(undefined);
  const frame = useContext(FrameContext);
  // A new function for a new id: React hands the control to it once more.
  return useCallback(
    (node: TutorialNode | null) => {
      release.current?.();
      release.current = node && id && enabled ? registerTutorialTarget(node, id, frame) : undefined;
    },
    [id, enabled, frame],
  );
}

type TutorialTargetProps = {
  id?: TutorialHintId;
  kind?: TargetKind;
  enabled?: boolean;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
};

/** Wraps what a hint speaks of. */
export function TutorialTarget({ id, kind, enabled, style, children }: TutorialTargetProps) {
  return (
    <View ref={useTutorialTarget(id ?? kind, enabled)} collapsable={false} style={style}>
      {children}
    </View>
  );
}

/** Hints belong to somebody who has an account: with `active` this run of the app may show them. */
export function useTutorialSession(active: boolean): void {
  useEffect(() => {
    if (active) void beginTutorialSession();
  }, [active]);
}

export function useHintsEnabled(): boolean {
  return useSyncExternalStore(watchTutorial, hintsEnabled);
}

export function useTutorialRevision(): number {
  return useSyncExternalStore(watchTutorial, tutorialSnapshot);
}

const styles = StyleSheet.create({ frame: { flex: 1 } });
