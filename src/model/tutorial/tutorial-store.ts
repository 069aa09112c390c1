import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { createSingleFlight } from '@/basics/single-flight';
import { type KeyValueStore, keyValueStore } from '@/platform/key-value-store';
import {
  MOST_SHOWINGS,
  nextTutorialCycle,
  startTutorialOpening,
  switchedTutorial,
  type TutorialPreference,
  tutorialPreference,
  validTutorialHint,
} from './tutorial-preference';

const KEY = 'roda.tutorial.v1';

/**
 * Decides which hints are shown in this run of the app. Each change of the situation has a cycle number; what somebody
 * reports or asks with an older one is ignored. All writes go one after the other.
 */
export function createTutorialStore(storage: Pick<KeyValueStore, 'getItem' | 'setItem'>, now: () => number = Date.now) {
  const listeners = createListeners();
  const writes = createSerialQueue();
  const loads = createSingleFlight<void>();
  let record: TutorialPreference = { launches: 0, enabled: false, manual: false };
  let isLoaded = false;
  let session: Promise<void> | undefined;
  let isReady = false;
  let show = false;
  let replay = false;
  let cycle = 0;
  let revision = 0;
  let switches = 0;
  const shown = new Set<string>();
  const dismissed = new Set<string>();

  const changed = () => {
    revision++;
    listeners.notify();
  };
  const forgetShown = () => {
    shown.clear();
    dismissed.clear();
  };
  const load = () =>
    loads(KEY, async () => {
      if (isLoaded) return;
      record = tutorialPreference(await storage.getItem(KEY));
      isLoaded = true;
      cycle = Math.max(cycle, record.cycle ?? 0);
      changed();
    });
  const store = async (next: TutorialPreference) => {
    await storage.setItem(KEY, JSON.stringify(next));
    record = next;
  };
  const hintsEnabled = () => isReady && show;
  const tutorialHintCount = (id: string) => (validTutorialHint(id) ? (record.counts?.[id] ?? 0) : 0);
  const hintShouldShow = (id: string) => hintsEnabled() && validTutorialHint(id) && !shown.has(id);

  async function openSession(switchesBefore: number): Promise<void> {
    try {
      await load();
      const opening = startTutorialOpening(record, nextTutorialCycle(cycle, now()));
      await store(opening.preference);
      // A switch used meanwhile is newer than the plan for this session.
      if (switches === switchesBefore) {
        cycle = opening.preference.cycle ?? cycle;
        show = opening.show;
        replay = opening.replay;
        forgetShown();
      }
    } catch {
      // Hints that can't be counted would come again and again.
      show = false;
      replay = false;
    }
    isReady = true;
    changed();
  }

  return {
    tutorialSnapshot: () => revision,
    watchTutorial: listeners.add,
    loadTutorialPreference: load,

    /** Once in each run of the app, when its home screen appears. Never fails. */
    beginTutorialSession(): Promise<void> {
      if (!session) {
        const before = switches;
        session = writes.run(KEY, () => openSession(before));
      }
      return session;
    },

    /** The switch in the settings. Fails when it can't be stored; the hints are off then. */
    async setHintsEnabled(enabled: boolean): Promise<void> {
      const own = ++switches;
      const isInSession = session !== undefined;
      cycle = nextTutorialCycle(cycle, now());
      const wanted = cycle;
      show = false;
      replay = false;
      forgetShown();
      changed();
      await writes.run(KEY, async () => {
        await load();
        await store(switchedTutorial(record, enabled, wanted, isInSession));
        if (switches !== own) return;
        cycle = record.cycle ?? cycle;
        show = enabled && isInSession && isReady;
        replay = show;
        changed();
      });
    },

    hintsEnabled,
    replayingHints: () => (isReady ? show && replay : isLoaded && record.enabled && record.manual),
    tutorialSessionReady: () => isReady,
    tutorialCycle: () => cycle,
    tutorialHintCount,
    hintShouldShow,

    /** Fails when the showing can't be stored, and then the hint may show again. */
    async recordTutorialHint(id: string, of = cycle): Promise<void> {
      if (of !== cycle || !hintShouldShow(id)) return;
      shown.add(id);
      changed();
      try {
        await writes.run(KEY, async () => {
          if (of !== cycle || !hintsEnabled()) return;
          const count = Math.min(MOST_SHOWINGS, tutorialHintCount(id) + 1);
          await store({ ...record, counts: { ...record.counts, [id]: count } });
        });
      } catch (error) {
        if (of === cycle && shown.delete(id)) changed();
        throw error;
      }
    },

    /** Closes all hints for this run of the app; later ones follow the stored plan. */
    skipTutorialSession(of = cycle): void {
      if (of !== cycle || !hintsEnabled()) return;
      show = false;
      replay = false;
      cycle = nextTutorialCycle(cycle, now());
      changed();
    },

    dismissTutorialContext(context: string, of = cycle): void {
      if (of !== cycle || !hintsEnabled() || dismissed.has(context)) return;
      dismissed.add(context);
      changed();
    },
    tutorialContextDismissed: (context: string) => dismissed.has(context),
  };
}

export const {
  tutorialSnapshot,
  watchTutorial,
  loadTutorialPreference,
  beginTutorialSession,
  setHintsEnabled,
  hintsEnabled,
  replayingHints,
  tutorialSessionReady,
  tutorialCycle,
  tutorialHintCount,
  hintShouldShow,
  recordTutorialHint,
  skipTutorialSession,
  dismissTutorialContext,
  tutorialContextDismissed,
} = createTutorialStore(keyValueStore);
