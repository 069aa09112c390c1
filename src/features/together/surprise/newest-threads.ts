import { compareTexts } from '@/basics/text-order';
import { stepKey } from '@/model/activities/chat-steps';
import type { ExperimentIndex, ExperimentThread } from '@/model/activities/experiment/threads';
import type { TogetherExperiment } from '../tools/catalogue';

const MOST = 24;

/** What people of a chat have begun last, the newest first, without what the user has hidden. */
export function newestThreads(
  { threads }: ExperimentIndex,
  tool: TogetherExperiment,
  isHidden: (key: string) => boolean = () => false,
): ExperimentThread[] {
  return [...threads.values()]
    .filter(({ root }) => root.packet.tool === tool && !isHidden(stepKey(root)))
    .sort(
      ({ root: one }, { root: other }) =>
        other.entry.message.time - one.entry.message.time || compareTexts(stepKey(one), stepKey(other)),
    )
    .slice(0, MOST);
}
