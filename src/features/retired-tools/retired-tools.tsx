/*
 * Turns messages of three former activities into cards, and yields nothing for other messages. The
 * tool itself offers just this one function.
 */
import { agreementMessage } from '@/model/activities/agreement';
import { handoffMessage } from '@/model/activities/handoff';
import { holdMessage } from '@/model/activities/hold';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { AgreementMessage } from './agreement-card';
import { HandoffMessage } from './handoff-card';
import { HoldMessage } from './hold-card';

/** What people could do in chats once: its messages are still shown. */
export const retiredTools: ChatTool = () => parts;

/**
 * The first reader that recognises the message decides, and the later ones aren't asked. A message
 * with an author field never reaches holdMessage.
 */
export function retiredToolMessage({ message }: Pick<ToolEntry, 'message'>): ToolMessage | undefined {
  const agreement = agreementMessage(message);
  if (agreement) return { card: <AgreementMessage packet={agreement} /> };
  const handoff = handoffMessage(message);
  if (handoff) return { card: <HandoffMessage packet={handoff} /> };
  // What is held passes between two people.
  const hold = 'author' in message ? null : holdMessage(message);
  return hold ? { card: <HoldMessage packet={hold} /> } : undefined;
}

/**
 * One object for all calls, so its identity stays the same. It may stand below retiredTools, which
 * reads it only when called.
 */
const parts = { messageOf: retiredToolMessage };
