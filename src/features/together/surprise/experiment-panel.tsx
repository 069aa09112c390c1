import { RolesPanel } from './board/roles-panel';
import { HelpPanel } from './help-panel';
import { type ExperimentOptions, useExperiment } from './use-experiment';

export type TogetherExperimentPanelProps = ExperimentOptions & {
  close: () => void;
  /** Leads to the chat, to talk about it. */
  discuss: () => void;
};

/** Where people share out the tasks of a surprise, or ask for help. */
export function TogetherExperimentPanel({ close, discuss, ...options }: TogetherExperimentPanelProps) {
  const experiment = useExperiment(options);
  if (options.tool === 'help') return <HelpPanel request={experiment} index={options.index} />;
  return <RolesPanel key={experiment.key} event={experiment} close={close} discuss={discuss} />;
}
