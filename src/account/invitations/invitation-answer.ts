import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { statusOf } from '@/net/api/client/request-errors';
import { clearInvitationLink } from '../opening-link';
import { codeList } from './code-list';
import { announceInvitation, noticeOfAddition } from './invitation-progress';

/** The status of an invitation that nobody can accept any more. */
const USED_UP = 410;

/** Tells whoever sent the invitation that this person is here and waits for their code. One that is used up goes. */
export async function acceptInvitation(token: string): Promise<void> {
  const settings = await loadSettings();
  if (!settings) return;
  const client = await codeList.client();
  let reply: unknown;
  try {
    reply = await client.readyForContactCode(token, settings.displayName);
  } catch (failure) {
    if (statusOf(failure) !== USED_UP) throw failure;
    await clearInvitationLink(token);
    return announceInvitation((failure as Error).message);
  }
  if (!isRecord(reply) || !isRecord(reply.peer) || typeof reply.peer.name !== 'string') throw wrongReply();
  await clearInvitationLink(token);
  const text = reply.state === 'accepted' ? noticeOfAddition : 'Запрос отправлен. Дождитесь кода от {0}.';
  announceInvitation(text, reply.peer.name);
}
