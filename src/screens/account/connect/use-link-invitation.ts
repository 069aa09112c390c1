/*
 * Keeps the state and actions of a screen that moves through the `LinkStep` values. On mount
 * `open` chooses a server access and ends in `missing`, in `welcome`, or straight in `share` when
 * only the stored access is there. `readLink` and `connect` lead on from the first two. Once there
 * is a link to share, an effect watches for the answer and moves to `joined`, where `accept` or
 * `refuse` ends the exchange. Tasks started through `run` report their failures in one notice,
 * while the watch has its own.
 */
import { useEffect, useState } from 'react';
import { codeList } from '@/account/invitations/code-list';
import {
  addLinkedContact,
  forgetLinkInvitation,
  join,
  linkInvitation,
  type PendingLinkInvitation,
  refuseLinked,
  watchAnswer,
} from '@/account/invitations/link-invitation';
import type { PairingReceipt } from '@/account/invitations/pairing-receipt';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { loadAccess, prepareAccess } from '@/net/api/access/access-client';
import { parseInvitation } from '@/net/api/access/invitation';
import { parseAccessLink, type ServerAccess } from '@/net/api/access/server-access';
import { RIVU_LOGICAL_ORIGINS } from '@/net/deployment';
import { clipboard } from '@/platform/clipboard';
import { shareSheet } from '@/platform/share-sheet';
import type { ConnectScreenProps } from '@/screens/shell/screen-properties';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';

const NO_CONNECTION = 'Не удалось подключиться. Проверьте интернет и попробуйте снова.';

/**
 * `retry` is reached only from `loading`, when opening fails. A failure in another step leaves the
 * person where they are.
 */
export type LinkStep = 'loading' | 'retry' | 'missing' | 'welcome' | 'share' | 'joined';

/** The product's own server has several addresses. Whoever is on it has their access at one, and stays there. */
function atHome(access: ServerAccess | undefined, own: ServerAccess | undefined): ServerAccess | undefined {
  // With own at listed address A and the link naming listed address B, the result keeps the link's
  // other fields but gets A as its URL. If either side is absent or unlisted, the access passes
  // through unchanged.
  const isHome = own && access && [own.url, access.url].every(url => RIVU_LOGICAL_ORIGINS.includes(url));
  return isHome ? { ...access, url: own.url } : access;
}

/** The name of the link's server unless the profile is there already. */
function serverBeside(access: ServerAccess | undefined, own: ServerAccess | undefined): string | undefined {
  const homes = own && !RIVU_LOGICAL_ORIGINS.includes(own.url) ? [own.url] : RIVU_LOGICAL_ORIGINS;
  return access && !homes.includes(access.url) ? access.url.replace(/^https?:\/\//, '') : undefined;
}

/** Two people connect by a link: one sends it and says who has joined, the other follows it. */
export function useLinkInvitation(props: ConnectScreenProps) {
  const { settings, initialAccess, onBack, onReady } = props;
  const { displayName, mode } = settings;
  const [step, setStep] = useState<LinkStep>('loading');
  // `readLink` replaces this one, also with undefined, so later code must read the state and not
  // the prop.
  const [invitation, setInvitation] = useState(props.invitation);
  const [access, setAccess] = useState<ServerAccess>();
  const [otherServer, setOtherServer] = useState<string>();
  const [shared, setShared] = useState<PendingLinkInvitation>();
  const [peer, setPeer] = useState<PairingReceipt>();
  const [link, setLink] = useState('');
  const [isLinkShown, setLinkShown] = useState(false);
  const [isCopied, setCopied] = useState(false);
  const [error, say] = useNotice();
  const [pollError, setPollError] = useState('');
  const { isBusy, run: runTask } = useTask();

  const run = (task: () => Promise<void>) =>
    runTask(task, text => {
      // Browsers word a failed request differently and in English, so these fragments are swapped
      // for one readable text.
      say(/fetch|Load failed|aborted|Network/.test(text) ? NO_CONNECTION : text);
      // The updater form matters: `open` sets `loading` within the same task, and the `step` of
      // this closure would still be the earlier one. An empty text changes no step.
      if (text) setStep(step => (step === 'loading' ? 'retry' : step));
    });

  const share = async (url: string) => {
    // The step changes only once the invitation exists, because the watching effect needs both. If
    // the call throws, the step stays as it was.
    setShared(await linkInvitation(url, displayName));
    setStep('share');
  };

  const open = () =>
    run(async () => {
      // Needed for another attempt too: `run` turns only a failure during `loading` into `retry`.
      setStep('loading');
      const stored = await loadAccess();
      // An invitation goes before an access handed in by the screen, and the stored access comes
      // last.
      const chosen = atHome(invitation?.access ?? initialAccess ?? stored, stored);
      setAccess(chosen);
      setOtherServer(serverBeside(chosen, stored));
      if (!chosen) return setStep('missing');
      // An access that came from outside waits in `welcome` until the person connects. Only the
      // stored one goes on to sharing by itself.
      if (invitation || initialAccess) return setStep('welcome');
      await prepareAccess(chosen, mode);
      await share(chosen.url);
    });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => void open(), []);

  useEffect(() => {
    if (step !== 'share' || !shared) return;
    // What `watchAnswer` returns becomes the effect's cleanup. React calls it when the step or the
    // invitation changes, and on unmount.
    return watchAnswer(shared, {
      joined(peer) {
        setPeer(peer);
        setStep('joined');
      },
      failed: failure => setPollError(failureText(failure)),
      waiting: () => setPollError(''),
    });
  }, [step, shared]);

  const copy = async () => {
    if (!shared) return;
    if (!(await clipboard.setText(shared.code))) {
      // Without the clipboard the link itself is brought into view, and the error reaches the
      // notice through `run`.
      setLinkShown(true);
      throw new Error('Не удалось скопировать. Нажмите кнопку копирования ещё раз.');
    }
    setCopied(true);
  };

  return {
    step,
    invitation,
    /** Where the link would move the profile, when that isn't the server that it is on. */
    otherServer,
    shared,
    peer,
    link,
    setLink,
    isLinkShown,
    toggleLink: () => setLinkShown(!isLinkShown),
    isCopied,
    error,
    pollError,
    isBusy,
    open,
    /** Leaves the link that can't be opened for another one. */
    enterLink() {
      say('');
      setStep('missing');
    },
    readLink: () =>
      run(async () => {
        // untranslated: a mark on the wire
        const isInvitation = link.includes('#contact=') || link.trim().startsWith('МАРН:');
        const read = isInvitation ? parseInvitation(link) : undefined;
        // For a plain access link this clears an earlier invitation, which `connect` would
        // otherwise still pass to `join`.
        setInvitation(read);
        const own = await loadAccess();
        const chosen = atHome(read ? read.access : parseAccessLink(link), own);
        setAccess(chosen);
        setOtherServer(serverBeside(chosen, own));
        setStep('welcome');
        // Comes last, so that a link that couldn't be read stays in the field to be corrected.
        setLink('');
      }),
    connect: () =>
      run(async () => {
        if (!access) throw new Error('Откройте личную ссылку подключения.');
        const contact = await join(access, invitation, displayName);
        // Without a contact from `join`, this side gets a link of its own to share from the same
        // server.
        if (contact) onReady(contact);
        else await share(access.url);
      }),
    async send() {
      if (!shared) return;
      const text = `${t('Откройте ссылку, чтобы добавить меня в «RUVI».')}\n${shared.code}`;
      const copied = t('Скопировано. Вставьте в сообщение близкому.');
      // Where sharing fails, the link is copied instead, and a failure of that is shown like any
      // other.
      await shareSheet.shareText(text, copied, t('Приглашение в «RUVI»')).catch(() => run(copy));
    },
    copy: () => run(copy),
    accept: () =>
      run(async () => {
        if (!peer) return;
        const contact = await addLinkedContact(peer);
        // Forgotten only after the contact was added: if adding fails, the invitation is still
        // there for another try.
        await forgetLinkInvitation();
        onReady(contact);
      }),
    refuse: () =>
      run(async () => {
        if (!shared || !peer) return;
        await refuseLinked(shared, peer);
        await codeList.refresh();
        onBack();
      }),
  };
}
