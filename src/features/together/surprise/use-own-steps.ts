import { useRef } from 'react';
import { isRefused, stepKey } from '@/model/activities/chat-steps';
import { type ExperimentActionName, encodeExperiment } from '@/model/activities/experiment/packet';
import { advanceExperiment } from '@/model/activities/experiment/steps';
import {
  buildExperimentIndex,
  type ExperimentStep,
  type ExperimentThread,
} from '@/model/activities/experiment/threads';
import { refKey, sameRef } from '@/model/activities/packet-text';
import type { ExperimentOptions } from './use-experiment';

const CHANGED = 'Эта история или ваше действие изменились. Откройте её ещё раз.';

/** What the user does in threads that have begun. */
export function useOwnSteps({ chat, people, index, send }: ExperimentOptions) {
  const own = chat.publicKey;
  /** By the key of a thread: the latest message there, which `index` may not know yet. */
  const sent = useRef(new Map<string, string>());
  return {
    /** The latest step isn't known yet, and the next one would begin without it. */
    isWaiting(key: string): boolean {
      const id = sent.current.get(key);
      if (id === undefined || index.targets.has(refKey({ author: own, id }))) return false;
      // What somebody's arrival has kept from leaving never comes.
      const message = chat.messageOf({ author: own, id });
      return !message || !isRefused(message);
    },
    /** A thread as the chat has it now, and not as it was drawn. */
    threadNow(key: string): ExperimentThread | undefined {
      const entries = chat.messages.map(message => ({ message, author: chat.authorOf(message) }));
      return buildExperimentIndex(entries, people).threads.get(key);
    },
    async send(
      thread: ExperimentThread | undefined,
      action: ExperimentActionName,
      { text = '', step }: { text?: string; step?: ExperimentStep | undefined },
    ): Promise<void> {
      if (!thread) throw new Error(CHANGED);
      if (step) checkStep(thread, step, action, own);
      const target = step && (step.item ? { item: step.item } : { index: step.index });
      const { packet, options } = orChanged(() => advanceExperiment(thread, own, { action, text, ...target }));
      sent.current.set(stepKey(thread.root), await send(encodeExperiment(packet), options));
    },
  };
}

/** Somebody else may have been faster. */
function checkStep(thread: ExperimentThread, step: ExperimentStep, action: ExperimentActionName, own: string): void {
  const now = thread.steps.find(({ index, item }) =>
    step.item ? sameRef(item, step.item) : !item && index === step.index,
  );
  if (action === 'claim' && now?.claims.length) throw new Error('Дело уже занято');
  if (!now || (action === 'release' && !now.claims.includes(own))) throw new Error(CHANGED);
}

/** What the chat has become meanwhile may not allow it any more. */
export function orChanged<Made>(make: () => Made): Made {
  try {
    return make();
  } catch {
    throw new Error(CHANGED);
  }
}
