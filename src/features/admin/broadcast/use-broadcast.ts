/*
 * Holds the state of the broadcast page: the draft, the preview of its recipients, and the
 * broadcast once it is prepared. Checking fetches the preview, without which sending does nothing.
 * Sending prepares, stages the chats, calls the server, saves the chats and handles invitations,
 * in that order. Until all of that has worked the prepared broadcast is kept, so another press
 * sends the same one.
 */
import { useRef, useState } from 'react';
import { readContactCodes } from '@/account/invitations/contact-code';
import { processAccountInvitations } from '@/account/invitations/invitation-progress';
import { isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { t } from '@/core/i18n/language';
import { statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import {
  type BroadcastFilter,
  type BroadcastPreview,
  type PreparedBroadcast,
  parsePreview,
  prepareBroadcast,
} from './announcement';
import { assertAdminBroadcastAvailable } from './availability';
import { saveBroadcastChats, stageBroadcastChats } from './chat-records';

export type BroadcastDraft = { filter: BroadcastFilter; text: string };

const EMPTY: BroadcastDraft = { filter: { scope: 'all', region: '', city: '', personalChats: true }, text: '' };

/** A message to many people: written, its recipients looked at, and sent. What was prepared once is never made anew. */
export function useBroadcast(client: ServerClient) {
  const [draft, setDraft] = useState(EMPTY);
  const [preview, setPreview] = useState<BroadcastPreview>();
  // A ref, because it has to hold from the moment it is assigned, without waiting for a new
  // drawing.
  const prepared = useRef<PreparedBroadcast>(undefined);
  const { isBusy, run } = useTask();
  const [failure, say] = useNotice();
  const [notice, setNotice] = useState('');

  const reset = () => {
    prepared.current = undefined;
    setPreview(undefined);
    say('');
    setNotice('');
  };

  return {
    draft,
    preview,
    isBusy,
    failure,
    notice,
    /** It may have left already: only the very same may be sent again. */
    isPrepared: prepared.current !== undefined,
    reset,
    edit(next: BroadcastDraft) {
      // Another text or filter needs another preview, and must not go out as what was prepared
      // before.
      reset();
      setDraft(next);
    },
    check: () =>
      run(async () => {
        assertAdminBroadcastAvailable();
        setPreview(parsePreview(await client.adminBroadcastPreview(draft.filter)));
      }, say),
    send: () =>
      run(async () => {
        assertAdminBroadcastAvailable();
        if (!preview) return;
        const { text } = draft;
        try {
          // The random id, 16 bytes written as 32 hex digits, is made on the first try alone.
          // After a lost answer the retry carries the same id.
          prepared.current ??= prepareBroadcast(preview, text, hex(random(16)), await getIdentity(), random);
          await stageBroadcastChats(prepared.current, text);
          const reply = await client.adminBroadcastSend(prepared.current);
          await saveBroadcastChats(prepared.current, text);
          await processAccountInvitations(readContactCodes(await client.contactCodes()));
          reset();
          setDraft({ ...draft, text: '' });
          // Set after the reset, which would clear it. A reply without a usable number of
          // recipients is shown as 0.
          setNotice(
            t('Рассылка принята сервером. Получателей: {0}.', [isRecord(reply) ? Number(reply.recipients) || 0 : 0]),
          );
        } catch (error) {
          // Others are concerned by now: look at them first.
          if (statusOf(error) === 409) reset();
          // Thrown on after the reset, so that run gets the failure once the old notice is
          // cleared.
          throw error;
        }
      }, say),
  };
}
