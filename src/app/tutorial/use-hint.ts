import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { language } from '@/core/i18n/language';
import { recordTutorialHint } from '@/model/tutorial/tutorial-store';
import { type TutorialNode, tutorialTargets, useTutorialTargets } from '@/screens/shell/tutorial-targets';
import { mediaViewerCount } from '@/ui/kit/windows/chat-cover';
import { findHint, type Hint, isMeasured, isSameHint, rememberHeight } from './find-hint';
import type { Surface } from './surfaces';

const LOOK_MS = 350;
/** Whoever hasn't measured by then never will. */
const MEASURING_MS = 600;

/** The hint that is on the screen now. Its target may move or leave at any time, so it is looked for again and again. */
export function useHint(
  host: RefObject<TutorialNode | null>,
  layoutWidth: RefObject<number>,
  surface: Surface | undefined,
) {
  const currentLanguage = language();
  const targets = useTutorialTargets();
  const [hint, setHint] = useState<Hint>();
  const [isBusy, setBusy] = useState(false);
  const [revision, setRevision] = useState(0);
  const shown = useRef<Hint>(undefined);
  const show = useCallback((next: Hint | undefined) => {
    if (isSameHint(next, shown.current)) return;
    shown.current = next;
    setHint(next);
  }, []);
  const lookAgain = () => setRevision(last => last + 1);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new targets and another revision are reasons to look at once
  useEffect(() => {
    let search = 0;
    let giveUpAt = 0;
    const look = async () => {
      if (isCovered(surface)) {
        search++;
        giveUpAt = 0;
        return show(undefined);
      }
      if (!host.current || Date.now() < giveUpAt) return;
      const own = ++search;
      giveUpAt = Date.now() + MEASURING_MS;
      const found = await findHint({
        host: host.current,
        layoutWidth: layoutWidth.current,
        context: surface?.context,
        shown: shown.current,
        language: currentLanguage,
        isWanted: () => own === search,
      });
      if (own !== search) return;
      giveUpAt = 0;
      show(found);
    };
    void look();
    const timer = setInterval(() => void look(), LOOK_MS);
    return () => {
      search++;
      clearInterval(timer);
    };
  }, [host, layoutWidth, surface, currentLanguage, show, targets, revision]);

  const isReady = !!hint && isMeasured(hint, currentLanguage);
  useEffect(() => {
    if (!hint || !isReady || isCovered(surface) || tutorialTargets.get(hint.node)?.id !== hint.id) return;
    // What could not be noted shows once more.
    recordTutorialHint(hint.id).catch(() => {});
  }, [hint, isReady, surface]);

  return {
    hint,
    /** The card was measured where it lies, and can be seen. */
    isReady,
    isBusy,
    measured(height: number) {
      if (hint && rememberHeight(hint, currentLanguage, height)) lookAgain();
    },
    async next() {
      if (!hint || isBusy || tutorialTargets.get(hint.node)?.id !== hint.id) return;
      setBusy(true);
      await recordTutorialHint(hint.id).catch(() => {});
      setBusy(false);
      show(undefined);
      lookAgain();
    },
  };
}

function isCovered(surface: Surface | undefined): boolean {
  return !!surface && mediaViewerCount() > surface.covers;
}
