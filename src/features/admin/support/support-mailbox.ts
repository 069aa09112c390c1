import { useEffect, useMemo } from 'react';
import { throwIfAborted } from '@/basics/abort';
import { createKeptRecord, type WatchedRecord } from '@/basics/use-part';
import { decodeBase64, hex } from '@/core/crypto/codecs';
import { failureText } from '@/core/i18n/failure-text';
import { isRefusal } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { appState } from '@/platform/app-state';
import { randomBytes } from '@/platform/random';
import { shareAdminFile } from '../export-file';
import {
  type AdminHelpAttachment,
  type AdminHelpEntry,
  type AdminHelpOverview,
  type AdminHelpReply,
  type AdminHelpThread,
  parseHelpFile,
  parseHelpOverview,
  parseHelpThread,
} from './help-records';
import { mergeThread, sameOr } from './merge-thread';

type SupportState = {
  readonly overview?: AdminHelpOverview;
  /** The key of the person whose messages are open. */
  readonly selected: string;
  /** How often another talk was chosen since the first one has opened by itself. */
  readonly choices: number;
  readonly thread?: AdminHelpThread | undefined;
  /** The answer as it is being written. */
  readonly text: string;
  /** An answer that may have arrived or not: it is sent again as it is, or not at all. */
  readonly unconfirmed?: AdminHelpReply | undefined;
  readonly sending: boolean;
  /** The file that is being fetched: its message and its part. */
  readonly download: string;
  /** One that didn't come, and why. */
  readonly missed?: { readonly file: string; readonly reason: string } | undefined;
  readonly notice: string;
  /** Why an answer may not have left. */
  readonly failure: string;
  /** Why there is no news. */
  readonly error: string;
};

const POLL_MS = 5000;

/** The requests of people, and the answers that administrators write. */
export class SupportMailbox implements WatchedRecord<SupportState> {
  private readonly client: ServerClient;
  private readonly record = createKeptRecord<SupportState>({
    selected: '',
    choices: 0,
    text: '',
    sending: false,
    download: '',
    notice: '',
    failure: '',
    error: '',
  });
  readonly current = this.record.current;
  readonly watch = this.record.watch;
  /** What was written to others, and up to which message each had been read when that began. */
  private readonly drafts = new Map<string, string>();
  private readonly read = new Map<string, AdminHelpThread['lastIncoming']>();
  private readonly closing = new AbortController();
  private overviews = 0;
  private threads = 0;

  constructor(client: ServerClient) {
    this.client = client;
  }

  /** The queue. Where nobody is selected yet, whoever waits for an answer is. */
  async load(): Promise<AdminHelpOverview | undefined> {
    const run = ++this.overviews;
    try {
      const reply = parseHelpOverview(await this.client.adminHelp());
      if (run !== this.overviews) return undefined;
      const overview = sameOr(this.current().overview, reply);
      this.update({ overview });
      const next = firstPending(overview) ?? overview.items.find(({ latest }) => latest);
      if (this.current().selected === '' && next) void this.select(next.publicKey);
      return overview;
    } catch (failure) {
      this.update({ error: failureText(failure) });
      return undefined;
    }
  }

  /** The newest messages of the open talk. */
  async readThread(): Promise<void> {
    const run = ++this.threads;
    await this.readPage(undefined, () => run === this.threads);
  }

  async readOlder(): Promise<void> {
    await this.readPage(this.current().thread?.nextBefore);
  }

  async select(publicKey: string): Promise<void> {
    const { selected, choices, sending, unconfirmed } = this.current();
    if (sending || unconfirmed) return;
    this.update({
      selected: publicKey,
      choices: selected === '' ? 0 : choices + 1,
      thread: undefined,
      text: this.drafts.get(publicKey) ?? '',
      notice: '',
      failure: '',
      error: '',
    });
    await this.readThread();
  }

  readonly write = (text: string): void => {
    const { selected, thread } = this.current();
    this.drafts.set(selected, text);
    if (text.trim() === '') this.read.delete(selected);
    else if (!this.read.has(selected) && thread?.lastIncoming) this.read.set(selected, thread.lastIncoming);
    this.update({ text, notice: '' });
  };

  /** Whether anybody's answer is begun: all of them go with the mailbox. */
  readonly hasDrafts = (): boolean => [...this.drafts.values()].some(text => text.trim() !== '');

  /** Sends the answer, and then opens whoever waits next, if that is wanted. */
  async send(opensNext: boolean): Promise<void> {
    const { selected, thread, text, sending } = this.current();
    if (sending || !thread || text.trim() === '') return;
    const through = this.read.get(selected) ?? thread.lastIncoming;
    const reply = this.current().unconfirmed ?? {
      recipient: selected,
      text: text.trim(),
      id: hex(randomBytes(16)),
      ...(through !== undefined && { through }),
    };
    this.update({ sending: true, failure: '' });
    try {
      await this.client.adminHelpReply(reply);
    } catch (failure) {
      const isRefused = isRefusal(failure);
      this.update({ sending: false, unconfirmed: isRefused ? undefined : reply, failure: failureText(failure) });
      if (isRefused) await this.readThread();
      return;
    }
    this.drafts.delete(selected);
    this.read.delete(selected);
    this.update({ unconfirmed: undefined, text: '', notice: 'Ответ отправлен в чат службы поддержки.' });
    const [overview] = await Promise.all([this.load(), this.readThread()]);
    this.update({ sending: false });
    const next = opensNext && overview && firstPending(overview);
    if (next) await this.select(next.publicKey);
  }

  async fetchFile(seq: number, { part }: AdminHelpAttachment): Promise<void> {
    if (this.current().download !== '') return;
    const { signal } = this.closing;
    const file = downloadOf(seq, part);
    this.update({ download: file, missed: undefined });
    try {
      const { name, base64 } = parseHelpFile(await this.client.adminHelpFile(seq, part, signal));
      const check = () => throwIfAborted(signal, 'The page was left');
      await shareAdminFile(name, decodeBase64(base64), 'application/octet-stream', check);
    } catch (failure) {
      this.update({ missed: { file, reason: failureText(failure) } });
    }
    this.update({ download: '' });
  }

  /** Looks for news, but not while an answer is on its way: that looks by itself. */
  async poll(): Promise<void> {
    if (appState.current !== 'active' || this.current().sending) return;
    await Promise.all([this.load(), this.readThread()]);
  }

  /** For good: what is under way changes nothing any more, and no file is fetched to its end. */
  dispose(): void {
    this.closing.abort();
  }

  private async readPage(before: AdminHelpThread['nextBefore'], isNewest = () => true): Promise<void> {
    const { selected } = this.current();
    if (selected === '') return;
    const isWanted = () => this.current().selected === selected && isNewest();
    try {
      const reply = parseHelpThread(await this.client.adminHelpThread(selected, before));
      if (!isWanted() || reply.user !== selected) return;
      this.update({ thread: mergeThread(this.current().thread, reply, before !== undefined) });
    } catch (failure) {
      if (isWanted()) this.update({ error: failureText(failure) });
    }
  }

  private update(changes: Partial<SupportState>): void {
    if (this.closing.signal.aborted) return;
    this.record.put({ ...this.current(), ...changes });
    this.record.notify();
  }
}

/** How a file is called in the state while it is fetched. */
export const downloadOf = (seq: number, part: AdminHelpAttachment['part']): string => `${seq}:${part}`;

function firstPending({ items }: AdminHelpOverview): AdminHelpEntry | undefined {
  return items.find(({ pending }) => pending > 0);
}

export function useMailbox(client: ServerClient): SupportMailbox {
  const mailbox = useMemo(() => new SupportMailbox(client), [client]);
  useEffect(() => {
    void mailbox.load();
    const timer = setInterval(() => void mailbox.poll(), POLL_MS);
    return () => {
      clearInterval(timer);
      mailbox.dispose();
    };
  }, [mailbox]);
  return mailbox;
}
