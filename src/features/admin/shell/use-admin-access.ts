import { useCallback, useEffect, useState } from 'react';
import { isRecord } from '@/basics/record-checks';
import { failureText } from '@/core/i18n/failure-text';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { appState } from '@/platform/app-state';
import { type AdminModels, parseAdminModels } from './models';

/** For how long somebody whose rights were taken away can still look at the panel. */
const RIGHTS_PERIOD_MS = 5000;
const NO_RIGHT = 'Доступ запрещён.';

type AdminAccess = { readonly client: ServerClient; readonly models: AdminModels };

/** The panel's one client: there once the server has said that it serves an administrator, and as long as that holds. */
export function useAdminAccess() {
  const [access, setAccess] = useState<AdminAccess>();
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt begins anew
  useEffect(() => {
    let isCurrent = true;
    let client: ServerClient | undefined;
    const open = async () => {
      const server = await loadAccess();
      if (!server) throw new Error('Нет подключения к серверу.');
      client = await accessClient(server.url, 'vps-relay');
      if (!isCurrent) return client.close();
      if (!(await isAdministrator(client))) throw new Error(NO_RIGHT);
      const models = parseAdminModels(await client.adminModels());
      if (isCurrent) setAccess({ client, models });
    };
    setError('');
    open().catch(failure => {
      if (isCurrent) setError(failureText(failure));
    });
    return () => {
      isCurrent = false;
      client?.close();
      setAccess(undefined);
    };
  }, [attempt]);

  const lose = useCallback(() => {
    setAccess(undefined);
    setError(NO_RIGHT);
  }, []);
  useRightsWatch(access?.client, lose);

  return { access, error, setError, retry: () => setAttempt(attempt + 1) };
}

/** Calls `lose` once the server no longer takes the client for that of an administrator. */
function useRightsWatch(client: ServerClient | undefined, lose: () => void): void {
  useEffect(() => {
    if (!client) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isCurrent = true;
    const look = async () => {
      // Without a connection nothing is known, and nothing can be done either.
      const isAllowed = appState.current !== 'active' || (await isAdministrator(client).catch(() => true));
      if (!isCurrent) return;
      if (isAllowed) timer = setTimeout(look, RIGHTS_PERIOD_MS);
      else lose();
    };
    timer = setTimeout(look, RIGHTS_PERIOD_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [client, lose]);
}

async function isAdministrator(client: ServerClient): Promise<boolean> {
  try {
    const reply = await client.adminMe();
    return isRecord(reply) && reply.admin === true;
  } catch (failure) {
    if (statusOf(failure) === 401 || statusOf(failure) === 403) return false;
    throw failure;
  }
}
