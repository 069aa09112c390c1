import type { ReactNode } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { ToolEntry } from '@/model/activities/packet-text';
import type { AttachmentRow } from '@/screens/actions/attach/use-attachments';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import type { ReplyDraft } from '../composer/use-composer';

/** Somebody in a chat. */
export type ToolPerson = {
  readonly publicKey: string;
  readonly name: string;
  readonly photo?: string | undefined;
  /** Of a group: when this stay of theirs began. */
  readonly joinedAt?: number;
  /** They are no contact of the user. */
  readonly isStranger?: boolean;
};

/** An open chat as its tools see it, with one contact or with a group. */
export type ToolChat<What = unknown> = {
  readonly chat: OpenChat | undefined;
  /** What the contact or the group is called. */
  readonly name: string;
  /**
   * All messages that the chat has to show, the oldest first, each with the key of its author. As long as a message doesn't
   * change, its entry stays the same object.
   */
  readonly entries: readonly ToolEntry[];
  /** When the user has cleared the chat on this device, if ever: what happened before isn't shown any more. */
  readonly clearedAt?: number;
  /** Who is in the chat, also the user. */
  readonly people: readonly ToolPerson[];
  /** What somebody is called, also one who has left. */
  readonly nameOf: (publicKey: string) => string;
  /** Something can be written, and nothing else is being done: no other tool is open, no call lies over the chat, no messages are selected. */
  readonly isFree: boolean;
  /**
   * What the tool has open. When nothing can be written any more it closes, and doesn't come back by itself. Beside a
   * call it has no camera, microphone or sound, and keeps what people have begun.
   */
  readonly opened: What | undefined;
  /** Opens something of this tool, or of another one, in place of what is open. It stays the same function. */
  readonly open: OpenTool;
  /** Opens the tool that a message belongs to, at this message. It stays the same function. */
  readonly openMessage: (entry: ToolEntry) => void;
  /** Closes what is open, unless that is something else by now. */
  readonly close: () => void;
  /** What the composer answers, where there is one. Whoever sends something in its place takes it along. */
  readonly replies?: ReplyDraft;
  /** Leads to where people talk: to the newest message. */
  readonly showNewest: () => void;
  /** What follows when the user has closed an activity: a chat shows its newest message. */
  readonly afterwards: () => void;
};

/** `what` is what the tool gets as `opened`. */
export type OpenTool = <What>(tool: ChatTool<What>, what: What) => void;

/** Something that happened between two people besides messages and calls. */
export type ToolEvent = { readonly key: string; readonly time: number; readonly card: () => ReactNode };

/** What a chat shows of a tool. */
export type ToolParts = {
  /** Lies over the chat while something is open. Without it that counts as closed. */
  readonly window?: ReactNode;
  /** Stands below the name of the chat, and leaves with it while the chat is scrolled. */
  readonly banner?: ReactNode;
  /** Stands above the composer, as long as nothing is open. */
  readonly strip?: ReactNode;
  /** Stand among the messages of a chat with one contact. Another object is drawn anew: keep each as long as it says the same. */
  readonly events?: readonly ToolEvent[];
  /** Stand in the menu of the “+”. */
  readonly composerRows?: readonly AttachmentRow[];
  /** What it makes of a message. Another function draws all messages again: keep this one as long as it says the same. */
  readonly messageOf?: (entry: ToolEntry) => ToolMessage | undefined;
  /**
   * By `messageKey`: what stands in the tool alone, and not among the messages. The search leads to what it answers, and from
   * there, as quotes do, to it by `open` of `messageOf`. Keep this set, too, as long as it holds the same.
   */
  readonly hidden?: ReadonlySet<string>;
  /** Told which messages are on screen now, whenever those are others. */
  readonly onShown?: (entries: readonly ToolEntry[]) => void;
};

/** Something that people do in chats besides talking: a hook, called with each redraw of an open chat. */
export type ChatTool<What = never> = (chat: ToolChat<What>) => ToolParts;

let provided: () => readonly ChatTool[] = () => [];

/** `list` is asked when a chat opens, and always has the same tools. */
export function provideChatTools(list: () => readonly ChatTool[]): void {
  provided = list;
}

export const chatTools = (): readonly ChatTool[] => provided();
