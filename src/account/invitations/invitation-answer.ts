import { isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { clearInvitationLink } from '../invitation-link';
import { codeList } from './code-list';
import { announceInvitation, noticeOfAddition } from './invitation-progress';

/** Tells whoever sent the invitation that this person is here and waits for their code. */
export async function acceptInvitation(token: string): Promise<void> {
  const settings = await loadSettings();
  if (!settings) return;
  const client = await codeList.client();
  const reply = await client.readyForContactCode(token, settings.displayName);
  if (!isRecord(reply) || !isRecord(reply.peer) || typeof reply.peer.name !== 'string') throw wrongReply();
  await clearInvitationLink(token);
  const text = reply.state === 'accepted' ? noticeOfAddition : 'Запрос отправлен. Дождитесь кода от {0}.';
  announceInvitation(text, reply.peer.name);
}
