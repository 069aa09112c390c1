import { type ReactNode, useEffect, useState } from 'react';
import { isRecord } from '@/basics/record-checks';
import { t } from '@/core/i18n/language';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';

let adminPanel = (_onBack: () => void): ReactNode => null;

/** `draw` gives the administrators' panel, which calls `onBack` once it has gone. */
export function provideAdminPanel(draw: (onBack: () => void) => ReactNode): void {
  adminPanel = draw;
}

/** Leads administrators to their panel. Nobody else sees it. */
export function AdminLink() {
  const isCalling = useCallBusy();
  const [isAdministrator, setAdministrator] = useState(false);
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    let isShown = true;
    // Whoever can't be asked now is asked when the settings are opened again.
    askServer().then(
      answer => isShown && setAdministrator(answer),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, []);
  if (!isAdministrator) return null;
  return (
    <>
      <Button secondary disabled={isCalling} onPress={() => setOpen(true)}>
        {t('Администрирование')}
      </Button>
      {isOpen && adminPanel(() => setOpen(false))}
    </>
  );
}

async function askServer(): Promise<boolean> {
  const access = await loadAccess();
  if (!access) return false;
  const client = await accessClient(access.url, 'vps-relay');
  try {
    const reply = await client.adminMe();
    return isRecord(reply) && reply.admin === true;
  } finally {
    client.close();
  }
}
