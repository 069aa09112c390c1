/*
 * Announces an incoming group message by sound, by a notice within the app and by a native
 * notification. The first two need the app to be active; the native call is made in either case
 * and gets `isCurrent` to check for itself. The sound is decided asynchronously, and its failure
 * is swallowed so that it can't hold up the rest.
 */
import { notifyNativeMessage } from '@/android/push/message-notices';
import { timePassed } from '@/basics/time-passed';
import { textForReader } from '@/model/activities/quotes';
import type { Group } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { appState } from '@/platform/app-state';
import { shouldSoundIncoming } from '../../message-sound';
import { messengerSounds } from '../../messenger-sounds';
import type { GroupCore } from '../conversation/group-core';
import { groupNotificationId } from '../conversation/notification-id';
import type { GroupHub } from '../hub/group-hub';

/** Many messages at once are one sound. */
const SOUND_PAUSE_MS = 1000;
/**
 * Shared by all groups, so messages of two groups that arrive together also make one sound.
 */
let soundedAt = 0;

/** Tells the user of a new message, each way where it is the right one. `isCurrent` says whether the hub still runs. */
export function announceMessage(hub: GroupHub, group: Group, message: GroupMessage, isCurrent: () => boolean): void {
  if (appState.current === 'active') {
    playSound(hub, group, message, isCurrent).catch(() => {});
    hub.notices.showMessageNotice(group, message);
  }
  // The member's present name comes first. The name within the message serves for an author who is
  // no longer a member or has no name.
  const author = group.members.find(({ publicKey }) => publicKey === message.author)?.name || message.authorName;
  const id = groupNotificationId(group.id, message);
  // An empty part is left out together with its separator: "Anna · Friends", or just "Friends"
  // when no author's name is known.
  const name = [author, group.title].filter(Boolean).join(' · ');
  void notifyNativeMessage(
    { id, owner: hub.publicKey, groupId: group.id, name, body: textForReader(message) },
    isCurrent,
  );
}

async function playSound(hub: GroupHub, { id }: Group, message: GroupMessage, isCurrent: () => boolean): Promise<void> {
  const eventOf = (one: GroupMessage) => ({ event: groupNotificationId(id, one), time: one.time });
  // Handed over as functions, so history and visibility are looked up when they are asked for, not
  // as they were before the wait.
  const history = () => messagesOfOthers(hub.conversations.get(id)).map(eventOf);
  const isVisible = () => hub.conversations.get(id)?.visible === true;
  const isAllowed = await shouldSoundIncoming(hub.publicKey, `g:${id}`, [eventOf(message)], history, isVisible);
  // Checked after the wait, since the hub may have stopped or another message sounded meanwhile.
  // With sounds wanted at 0, 400 and 1100 ms, the first and the last are played: the one left out
  // doesn't prolong the pause.
  if (!isAllowed || !isCurrent() || timePassed(soundedAt) < SOUND_PAUSE_MS) return;
  soundedAt = Date.now();
  messengerSounds().message('message', () => undefined);
}

function messagesOfOthers(chat: GroupCore | undefined): GroupMessage[] {
  if (!chat) return [];
  return chat.messages.filter(message => message.from === 'peer' && !chat.isSilentActivity(message));
}
