/*
 * Opens the screen hook that belongs to a tool, with the argument that makes it start afresh.
 */
import type { OpenTool } from '@/screens/chat/tools/chat-tool';
import { useChallenge } from '../challenge/challenge';
import { usePhotoPoint } from '../photo-point/photo-point';
import { useSurprise } from '../surprise/surprise';
import type { TogetherTool } from './catalogue';

/** Begins something new in a chat. */
export function beginTool(open: OpenTool, tool: TogetherTool): void {
  // Both experiments, `surprise` and `help`, end in the last branch.
  if (tool === 'point') open(usePhotoPoint, 'new');
  else if (tool === 'challenge') open(useChallenge, 'new');
  else open(useSurprise, { tool });
}
