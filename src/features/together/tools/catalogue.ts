import { isOneOf } from '@/basics/record-checks';

/** What people can do together. Messages of what they once could are still shown. */
export type TogetherTool = 'point' | 'challenge' | TogetherExperiment;

/** Those whose steps are experiment packets. */
const EXPERIMENTS = ['surprise', 'help'] as const;
export type TogetherExperiment = (typeof EXPERIMENTS)[number];

export const isActiveTogetherExperimentTool = (tool: unknown): tool is TogetherExperiment => isOneOf(tool, EXPERIMENTS);
