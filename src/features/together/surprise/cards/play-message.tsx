import { chooseTogetherMessage } from '@/model/activities/choose-together';
import { type ExperimentTool, experimentMessage } from '@/model/activities/experiment/packet';
import type { SurpriseSummary } from '@/model/activities/experiment/surprise';
import type { ToolEntry } from '@/model/activities/packet-text';
import { sharedRhythmMessage } from '@/model/activities/rhythm/packet';
import { useInnerPress } from '@/screens/media/playback/inner-press';
import { TogetherExperimentMessage } from './experiment-message';
import { ChooseTogetherMessage, SharedRhythmMessage } from './retired-messages';
import { RolesMessage } from './roles-message';

export type TogetherPlayMessageProps = {
  entry: ToolEntry;
  /** What people do there, as far as it is known what the message belongs to. */
  tool?: ExperimentTool | undefined;
  /** Opens what the message belongs to; nothing when that can only be read. */
  onOpen?: (() => void) | undefined;
  /** Of a message that begins a surprise. */
  surpriseSummary?: SurpriseSummary | undefined;
  /** Who began it. */
  organizerName: string;
};

/** The card of a message with which people do something together. */
export function TogetherPlayMessage(props: TogetherPlayMessageProps) {
  const { entry, tool, onOpen, surpriseSummary, organizerName } = props;
  const press = useInnerPress(onOpen);
  const opening = onOpen && press;
  const packet = experimentMessage(entry.message);
  if (packet?.kind === 'start' && packet.tool === 'surprise') {
    return <RolesMessage packet={packet} summary={surpriseSummary} organizer={organizerName} opening={opening} />;
  }
  if (packet) {
    const shown = packet.kind === 'start' ? packet.tool : tool;
    return <TogetherExperimentMessage packet={packet} tool={shown} opening={opening} />;
  }
  const choice = chooseTogetherMessage(entry.message);
  if (choice) return <ChooseTogetherMessage packet={choice} />;
  const rhythm = sharedRhythmMessage(entry.message);
  return rhythm && <SharedRhythmMessage packet={rhythm} />;
}
