import { createListeners } from '@/basics/listeners';
import { pauseLeft } from '@/basics/pause';
import { hasSameMembers } from '@/basics/same-members';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { failureText } from '@/core/i18n/failure-text';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { ServerEvent } from '@/net/events/server-events';
import { type ContactCodeItem, readContactCodes } from './contact-code';
import { announceInvitation, processAccountInvitations } from './invitation-progress';
import { joinedByLink } from './link-invitation';
import type { PairingReceipt } from './pairing-receipt';

const PAUSE_MS = 5000;
/** Where the server tells of each change there is less need to ask. */
const ANNOUNCED_MS = 60_000;
/** The status of a profile that has no account. */
const ACCOUNT_REQUIRED = 428;

export type CodeList = {
  readonly items: readonly ContactCodeItem[];
  /** Unknown until the server has answered. */
  readonly hasAccount: boolean | undefined;
  /** Why the last question failed, as a text for the user; otherwise empty. */
  readonly failure: string;
  /** Who has joined by the user's personal link, and waits to be added. */
  readonly joined?: PairingReceipt | undefined;
};

type Poll = {
  client(): Promise<ServerClient>;
  refresh(): Promise<void>;
  askSoon(): void;
  end(): void;
};

const noticeOfJoining = '{0} принял(а) ваше приглашение. Нажмите «+», чтобы добавить в контакты.';

const unasked: CodeList = { items: [], hasAccount: undefined, failure: '' };
const listeners = createListeners();
let list = unasked;
let poll: Poll | undefined;

/**
 * The contact codes of the open profile, for all who show them. While anybody watches, the server is asked again and again,
 * and whoever has accepted a code becomes a contact.
 */
export const codeList = {
  snapshot: (): CodeList => list,
  watch(listener: () => void): () => void {
    const remove = listeners.add(listener);
    poll ??= startPoll();
    return () => {
      remove();
      if (listeners.size > 0) return;
      poll?.end();
      poll = undefined;
      list = unasked;
    };
  },
  /** Resolves when the list holds everything that was done before the call. Never fails: the list says what went wrong. */
  refresh: (): Promise<void> => poll?.refresh() ?? Promise.resolve(),
  /** Something else has failed for want of a connection: that is told until the next question gets through. */
  noteFailure(failure: string): void {
    show({ failure });
    poll?.askSoon();
  },
  /** Speaks for the profile, as long as anybody watches. */
  client: async (): Promise<ServerClient> => poll!.client(),
};

function startPoll(): Poll {
  let isOver = false;
  let isAsking = false;
  let hearsEvents = false;
  /** Something may have changed since the last question, or that one failed. */
  let isNews = false;
  let askedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let opening: Promise<ServerClient> | undefined;
  let running = Promise.resolve();
  let next: Promise<void> | undefined;

  const client = () => {
    opening ??= openClient().then(
      opened => {
        opened.watchEvents(hear);
        return opened;
      },
      failure => {
        opening = undefined;
        throw failure;
      },
    );
    return opening;
  };
  const hear = (event: ServerEvent) => {
    hearsEvents = event.type !== 'disconnected';
    if (event.type !== 'changed' || event.topic === 'personal') askSoon();
  };
  const askSoon = () => {
    isNews = true;
    if (!isAsking) plan();
  };
  const plan = () => {
    clearTimeout(timer);
    const pause = hearsEvents && !isNews ? ANNOUNCED_MS : PAUSE_MS;
    timer = setTimeout(() => void refresh(), pauseLeft(askedAt + pause, pause));
  };
  const ask = async () => {
    next = undefined;
    if (isOver) return;
    clearTimeout(timer);
    isAsking = true;
    isNews = false;
    // Each question waits for the one before: none may fail.
    const joining = joinedByLink(client, list.joined).catch(() => list.joined);
    const [news, joined] = await Promise.all([readList(client), joining]);
    isAsking = false;
    if (isOver) return;
    // Whoever has no account gets the same answer until that changes.
    isNews ||= news.failure !== '' && news.hasAccount !== false;
    askedAt = Date.now();
    plan();
    if (joined && joined !== list.joined) announceInvitation(noticeOfJoining, joined.name);
    show({ ...news, joined });
  };
  const refresh = () => {
    if (!next) {
      next = running.then(ask);
      running = next;
    }
    return next;
  };
  // What is saved in the course of a question is no reason for another one.
  const endChanges = watchAccountChanges(() => isAsking || void refresh());

  void refresh();
  return {
    client,
    refresh,
    askSoon,
    end() {
      isOver = true;
      clearTimeout(timer);
      endChanges();
      opening?.then(
        client => client.close(),
        () => {},
      );
    },
  };
}

async function openClient(): Promise<ServerClient> {
  const access = await loadAccess();
  if (!access) {
    throw new ServerRequestError('Для приглашения создайте аккаунт или войдите в существующий.', ACCOUNT_REQUIRED);
  }
  return accessClient(access.url, 'vps-relay');
}

async function readList(client: () => Promise<ServerClient>): Promise<Partial<CodeList>> {
  try {
    const identity = await getIdentity();
    const items = readContactCodes(await (await client()).contactCodes());
    const failure = await processAccountInvitations(items, { identity }).then(
      () => '',
      failure => failureText(failure),
    );
    return { items, hasAccount: true, failure };
  } catch (error) {
    const isRequired = error instanceof ServerRequestError && error.status === ACCOUNT_REQUIRED;
    return { failure: failureText(error), ...(isRequired && { hasAccount: false }) };
  }
}

function show(news: Partial<CodeList>): void {
  const next = { ...list, ...news };
  if (JSON.stringify(next.items) === JSON.stringify(list.items)) next.items = list.items;
  if (hasSameMembers(next, list)) return;
  list = next;
  listeners.notify();
}
