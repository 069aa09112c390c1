/*
 * Turns a step's phase and topic id into a drawing and its touch point.
 */
import type { ReactNode } from 'react';
import type { HelpActionStep } from '../../texts/action-step';

export type Scene = (
  phase: HelpActionStep['phase'],
  topicId: string,
) => {
  drawing: ReactNode;
  /** Where the finger touches. */
  touch: readonly [x: number, y: number];
};
