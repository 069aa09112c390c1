import { appState } from '@/platform/app-state';
import { type Notice, type NoticeData, notices } from '@/platform/notices';
import type { AndroidAction, AndroidRuntime, MessageNotification } from '../android-runtime';
import { CALL_NOTICES } from './call-notices.words';
import type { RingingCall } from './call-service';

const MOST_ANNOUNCED = 1000;

type MessageNotices = Required<
  Pick<
    AndroidRuntime,
    | 'requestNotifications'
    | 'notifyMessage'
    | 'notifyMissedCall'
    | 'clearMessage'
    | 'clearReadMessages'
    | 'consumeAction'
    | 'messageAlertSnapshot'
    | 'setBadge'
  >
> & {
  /** A call that rings: it goes when the app is opened, or the call has ended. */
  showRinging(call: RingingCall): Promise<void>;
  endRinging(session: string): Promise<void>;
  /** Withdraws all of it, taps that nobody has dealt with included: the profile has been closed. */
  clearAll(): Promise<void>;
};

/** Messages and missed calls as ordinary notices of the device. `opened` is told when one was tapped, `language` is asked for the texts. */
export function createMessageNotices(opened: () => void, language: () => string): MessageNotices {
  let announced: { owner: string; events: string[] } = { owner: '', events: [] };
  let isWatching = false;
  let closings = 0;

  /** False when the profile was closed while the notice was on its way. */
  async function show(notice: Notice): Promise<boolean> {
    const before = closings;
    await notices.show(notice);
    if (closings === before) return true;
    await notices.withdraw([notice.id]);
    return false;
  }

  function watch(): void {
    if (isWatching) return;
    isWatching = true;
    notices.watchTaps(opened);
    // Whoever opens the app sees the missed calls there.
    appState.watch(state => {
      if (state === 'active') clearWhere(({ call }) => call !== undefined).catch(() => {});
    });
  }

  /** Without a sound: while a call rings, the app itself does. */
  function callNotice(kind: 'calls' | 'ringing', { name, video }: Pick<RingingCall, 'name' | 'video'>) {
    const { missed, incoming } = CALL_NOTICES[language()] ?? CALL_NOTICES.en!;
    const texts = kind === 'calls' ? missed : incoming;
    return {
      title: name,
      body: video ? texts.video : texts.voice,
      kind: { id: kind, name: texts.voice },
      sound: false,
      soundUri: '',
      vibration: false,
    };
  }

  async function clearWhere(isGone: (data: NoticeData, id: string) => boolean): Promise<void> {
    const gone = (await notices.shown()).filter(({ id, data }) => isGone(data, id));
    await notices.withdraw(gone.map(({ id }) => id));
  }

  return {
    requestNotifications: () => notices.ask(),

    async notifyMessage(message) {
      watch();
      const { id, title, body, sound, soundUri, vibration, name, owner = '' } = message;
      const event = eventOf(message);
      const isShown = await show({
        id,
        title: name || title,
        body,
        // The title names the kind of message in the language of the interface.
        kind: { id: message.groupId ? 'groups' : message.together ? 'together' : 'messages', name: title },
        sound,
        soundUri,
        vibration,
        data: textsOnly({ owner, event, peer: message.peer, groupId: message.groupId, envelopeId: message.envelopeId }),
      });
      if (!isShown) return;
      const before = announced.owner === owner ? announced.events.filter(known => known !== event) : [];
      announced = { owner, events: [...before, event].slice(-MOST_ANNOUNCED) };
    },

    async notifyMissedCall({ owner, session, peer, ...call }) {
      watch();
      if (appState.current === 'active') return;
      await show({ ...callNotice('calls', call), id: `call:${session}`, data: { owner, peer, call: session } });
    },

    async showRinging({ session, peer, vibration, ...call }) {
      watch();
      // Out of sight the app can't vibrate by itself.
      const notice = { ...callNotice('ringing', call), vibration };
      await show({ ...notice, id: `ringing:${session}`, stays: true, data: { peer, call: session } });
    },
    endRinging: session => notices.withdraw([`ringing:${session}`]),

    clearMessage(id) {
      const group = /^group:(.*)$/.exec(id)?.[1];
      return group === undefined ? notices.withdraw([id]) : clearWhere(({ groupId }) => groupId === group);
    },

    async clearReadMessages(owner, eventIds) {
      const read = new Set(eventIds);
      await clearWhere(data => data.owner === owner && data.event !== undefined && read.has(data.event));
    },

    async consumeAction(): Promise<AndroidAction | null> {
      watch();
      const tap = await notices.takeTap();
      if (!tap) return null;
      const { peer, groupId, envelopeId } = tap.data;
      return { id: tap.id, kind: 'open', ...textsOnly({ peer, groupId, envelopeId }) };
    },

    messageAlertSnapshot: async () => ({ ...announced }),
    setBadge: count => notices.setBadge(count),
    async clearAll() {
      closings++;
      announced = { owner: '', events: [] };
      await clearWhere(({ owner, call }) => owner !== undefined || call !== undefined);
      while (await notices.takeTap());
    },
  };
}

/** The name under which a message counts as read or announced. Groups' notices bear it as their id. */
function eventOf({ id, peer, groupId }: MessageNotification): string {
  return groupId || !peer ? id : `p:${peer}:${id}`;
}

function textsOnly(texts: { [name: string]: string | undefined }): NoticeData {
  const entries = Object.entries(texts).filter((entry): entry is [string, string] => typeof entry[1] === 'string');
  return Object.fromEntries(entries);
}
