/*
 * Polls the server for one chat: a round hands the waiting envelopes to the chat's inbox one by
 * one, starts a flush and pauses. Failures go to the chat's error hook and don't end the loop;
 * closing the chat does.
 */
import { pause } from '@/basics/pause';
import { isRecord } from '@/basics/record-checks';
import { failureText } from '@/core/i18n/failure-text';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import type { InboxEnvelope } from './inbox';

const PAUSE_MS = 1500;

/** Reads the chat's part of the inbox, again and again, until it closes. */
export async function pollInbox(chat: Conversation): Promise<void> {
  while (!chat.closed) {
    await readInbox(chat);
    if (!chat.closed) chat.flush().catch(() => {});
    // A pause that is broken off counts as finished, and the loop condition then decides whether
    // to go on.
    await pause(PAUSE_MS, chat.historySignal(), '').catch(() => {});
  }
}

async function readInbox(chat: Conversation): Promise<void> {
  try {
    for (const item of await chat.server!.inbox(chat.peer)) {
      // Checked for each item, since the chat may close while the previous one is awaited.
      if (chat.closed) return;
      if (isRecord(item) && item.sender === chat.peer) await take(chat, item as InboxEnvelope);
    }
  } catch (failure) {
    report(chat, failure, 'Не удалось получить сообщения.');
  }
}

/** One that can't be read doesn't hold back the next. */
async function take(chat: Conversation, item: InboxEnvelope): Promise<void> {
  try {
    await chat.inbox.receive(item);
  } catch (failure) {
    report(chat, failure, 'Не удалось прочитать конверт.');
  }
}

function report({ closed, hooks }: ChatCore, failure: unknown, otherwise: string): void {
  if (!closed) hooks.error(failureText(failure, otherwise));
}
