import { useEffect, useState } from 'react';
import { isRecord } from '@/basics/record-checks';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { failureText } from '@/ui/kit/pages/use-task';
import { useAdminRead } from '../form/periodic-read';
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

  const client = access?.client;
  const { data: isAllowed = true } = useAdminRead(
    async () => client === undefined || (await isAdministrator(client)),
    [client],
    RIGHTS_PERIOD_MS,
  );
  useEffect(() => {
    if (isAllowed) return;
    setAccess(undefined);
    setError(NO_RIGHT);
  }, [isAllowed]);

  return { access: isAllowed ? access : undefined, error, setError, retry: () => setAttempt(attempt + 1) };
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
