import { useEffect, useState, useSyncExternalStore } from 'react';
import { codeList } from '@/account/invitations/code-list';
import {
  type CodePeer,
  type ContactCodeItem,
  readAcceptedPeer,
  readContactCode,
} from '@/account/invitations/contact-code';
import { processAccountInvitations } from '@/account/invitations/invitation-progress';
import { pendingLinkInvitation } from '@/account/invitations/link-invitation';
import { issueContactCode } from '@/account/invitations/own-code';
import { sharedTime } from '@/basics/shared-time';
import { failureText } from '@/core/i18n/failure-text';
import { isConnectionNotice, visibleError } from '@/core/i18n/readable-errors';
import { listContacts, saveSharedContact } from '@/model/contacts/contact-list';
import { clipboard } from '@/platform/clipboard';
import type { ConnectScreenProps } from '@/screens/shell/screen-properties';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { shareInvitation } from '../look/invitation-texts';

/** The faces of the screen. "legacy" is an invitation link that was sent earlier. */
export type ConnectFace = 'menu' | 'share' | 'receive' | 'account' | 'legacy';

export type AccountConnect = ReturnType<typeof useAccountConnect>;

/** The account's contact codes, and what people do with them. */
export function useAccountConnect({ settings, onReady }: Pick<ConnectScreenProps, 'settings' | 'onReady'>) {
  const { displayName } = settings;
  const { items, hasAccount, failure, joined } = useSyncExternalStore(codeList.watch, codeList.snapshot);
  const [screen, setScreen] = useState<ConnectFace>('menu');
  const [issued, setIssued] = useState<ContactCodeItem>();
  const [input, setInput] = useState('');
  const [legacy, setLegacy] = useState(false);
  const [error, sayError] = useNotice();
  const [notice, setNotice] = useState('');
  const { isBusy, run: runTask } = useTask();

  // biome-ignore lint/correctness/useExhaustiveDependencies: on its own page a link is made, and its answer refused
  useEffect(() => {
    pendingLinkInvitation().then(
      invitation => setLegacy(invitation !== undefined),
      () => {},
    );
  }, [screen]);

  const pollError = visibleError(failure);
  const issuedItem = items.find(({ id }) => id === issued?.id);
  // The server no longer lists a code whose time is over.
  const isIssuedOver = !issuedItem && (issued?.expires ?? Number.POSITIVE_INFINITY) <= sharedTime();
  const isIssuedAccepted = issuedItem?.state === 'accepted';
  useEffect(() => {
    if (!isIssuedAccepted) return;
    setIssued(undefined);
    setNotice('');
    // Whoever does something else by now isn't taken away from it.
    setScreen(screen => (screen === 'share' ? 'menu' : screen));
  }, [isIssuedAccepted]);

  const run = (task: () => Promise<void>) => {
    setNotice('');
    void runTask(task, text => (isConnectionNotice(text) ? codeList.noteFailure(text) : sayError(text)));
  };
  const go = (face: ConnectFace) => {
    sayError('');
    setNotice('');
    setScreen(face);
  };
  const decide = async (id: string, accept: boolean) => {
    const client = await codeList.client();
    return readAcceptedPeer(await client.decideContactCode(id, accept));
  };
  const openPeer = async (peer: CodePeer) => {
    await saveSharedContact(peer);
    const contact = (await listContacts()).find(({ publicKey }) => publicKey === peer.publicKey);
    if (!contact) throw new Error('Не удалось сохранить контакт. Попробуйте ещё раз.');
    onReady(contact);
  };

  return {
    displayName,
    screen,
    go,
    /** Leaves what is said. */
    turnTo: setScreen,
    run,
    tell: setNotice,
    openPeer,
    items,
    issued:
      issued && !isIssuedOver
        ? { ...(issuedItem ?? issued), code: issued.code, setupToken: issued.setupToken }
        : undefined,
    legacy,
    joined,
    /** The code of somebody else, as far as it is typed. It stays while people look at another page. */
    input,
    setInput,
    required: hasAccount === false,
    error: error ?? (pollError ? { text: pollError, id: 0 } : undefined),
    notice,
    isBusy,

    createCode: () =>
      run(async () => {
        setIssued(await issueContactCode(await codeList.client(), displayName));
        await codeList.refresh();
      }),
    /** Brings a code back that was issued earlier. */
    showCode: (id: string) =>
      run(async () => {
        const client = await codeList.client();
        setIssued(readContactCode(await client.createContactCode(id, displayName)));
        setScreen('share');
      }),
    /** Takes a code back, or turns down whoever has entered it. */
    endCode: (id: string) =>
      run(async () => {
        await decide(id, false);
        if (id === issued?.id) setIssued(undefined);
        await codeList.refresh();
      }),
    copyCode: (code: string) =>
      run(async () => {
        if (!(await clipboard.setText(code))) {
          throw new Error('Не удалось скопировать. Нажмите кнопку копирования ещё раз.');
        }
        setNotice('Скопировано. Вставьте в сообщение близкому.');
      }),
    /** Not a task: the sheet may stay open for long. */
    share(text: string) {
      sayError('');
      setNotice('');
      shareInvitation(text).catch(failure => sayError(failureText(failure)));
    },
    acceptPeer: (id: string) =>
      run(async () => {
        const peer = await decide(id, true);
        await codeList.refresh();
        if (peer) await openPeer(peer);
      }),
    addFound: async (found: ContactCodeItem) => {
      await processAccountInvitations([found]);
      await codeList.refresh();
    },
  };
}
