import { followWithin, isAbortError } from '@/basics/abort';
import { parseJson } from '@/basics/json';
import { outage } from '@/basics/outage';
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { serverOrigin } from '@/net/api/access/server-access';
import { requireSignedIn } from '@/net/api/access/session';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { serverFetch } from '@/net/route/server-route';

export type AccountOperation =
  | 'email-policy'
  | 'availability'
  | 'phone-request'
  | 'phone-verify'
  | 'email-request'
  | 'email-verify'
  | 'parameters'
  | 'sign-in'
  | 'create'
  | 'recovery-enable-email'
  | 'recovery-request'
  | 'recovery-verify'
  | 'recovery-read'
  | 'recovery-reset'
  | 'backup'
  | 'delete';

/** A registration that meets a riddle or an account of the same key isn't over, nor is an upload that meets a newer copy. */
const OPEN_CONFLICTS: { readonly [operation in AccountOperation]?: readonly string[] } = {
  create: ['challenge', 'accountLogin'],
  backup: ['vault'],
};

/** The server first has a letter or a call sent. */
const SLOW_OPERATIONS: readonly AccountOperation[] = ['phone-request', 'email-request', 'recovery-request'];
const SLOW_MS = 30_000;
const TIMEOUT_MS = 15_000;

const NO_ANSWER = 'Нет ответа сервера. Проверьте интернет и повторите.';
const REFUSED = 'Не удалось войти. Попробуйте ещё раз.';

/**
 * Asks the account service. What it refuses fails with its own text for the user. The members of the reply are the
 * caller's to check.
 */
export async function request(
  origin: string,
  operation: AccountOperation,
  body: object,
  { token, signal }: { token?: string; signal?: AbortSignal | undefined } = {},
): Promise<UnknownRecord> {
  if (operation === 'backup') requireSignedIn();
  const { controller, close } = followWithin(SLOW_OPERATIONS.includes(operation) ? SLOW_MS : TIMEOUT_MS, signal);
  try {
    const response = await serverFetch(`${serverOrigin(origin)}/api/accounts/${operation}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...(token !== undefined && { Authorization: `Bearer ${token}` }) },
      body: JSON.stringify(body),
      redirect: 'error',
      signal: controller.signal,
    });
    const reply = parseReply(await readText(response));
    const isOpen = response.status === 409 && OPEN_CONFLICTS[operation]?.some(member => member in reply);
    if (response.ok || isOpen) return reply;
    throw new ServerRequestError(
      typeof reply.error === 'string' && reply.error ? reply.error : REFUSED,
      response.status,
    );
  } catch (error) {
    throw error instanceof TypeError || isAbortError(error) ? outage(new Error(NO_ANSWER)) : error;
  } finally {
    close();
  }
}

/** A connection that breaks within the body is named differently by each platform. */
async function readText(response: Response): Promise<string> {
  try {
    return await response.text();
  } catch {
    throw outage(new Error(NO_ANSWER));
  }
}

function parseReply(text: string): UnknownRecord {
  const reply = parseJson(text);
  if (reply === undefined) throw wrongReply();
  return isRecord(reply) ? reply : {};
}
