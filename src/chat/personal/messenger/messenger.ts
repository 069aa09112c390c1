import { createListeners } from '@/basics/listeners';
import { createSingleFlight } from '@/basics/single-flight';
import type { SystemCalls } from '@/calls/state/system-calls';
import type { PeerPresence, ServerState } from '@/chat/presence-labels';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import type { Contact } from '@/model/contacts/contact-record';
import type { ServerClient } from '@/net/api/client/server-client';
import { randomBytes } from '@/platform/random';
import { DeviceCalls } from '../calls/device-calls';
import { messengerCallsOperations } from '../calls/messenger-calls';
import { nativeCallEndOperations } from '../calls/native-call-end';
import { IncomingDeliveryQueue } from '../polling/delivery-queue';
import { InboxPace } from '../polling/inbox-portion';
import { KnownEnvelopes } from '../polling/known-envelopes';
import { MessagePush } from '../polling/message-push';
import { nativeWakeOperations } from '../polling/native-wake';
import { pacedCalls } from '../polling/paced-calls';
import { wakeRequestsOperations } from '../polling/poll-pauses';
import { presenceOperations } from '../polling/presence';
import { PresencePages } from '../polling/presence-pages';
import type { PrivacyMarks } from '../polling/privacy-lists';
import { ProfileMetadata } from '../polling/profile-metadata';
import { receptionLoopOperations } from '../polling/reception-loop';
import { type ReceptionSnapshot, receptionSnapshotOperations } from '../polling/reception-snapshot';
import { refreshOperations } from '../polling/refresh';
import { Timetable } from '../polling/timetable';
import { blockedContactsOperations } from './blocked-contacts';
import { CallLog } from './call-log';
import { ContactRemoval } from './contact-removal';
import type { Dialog } from './dialog';
import { HistoryHydration } from './history-hydration';
import { HomeAlerts } from './home-alerts';
import { hubLifeOperations } from './hub-life';
import { SavedRecord } from './local-record';
import { OfflineAlerts } from './offline-alerts';
import { readMarksOperations } from './read-marks';
import { screenRequestsOperations } from './screen-requests';
import { SeenMarks } from './seen-marks';
import { Toast } from './toast';

/** So often screens are drawn while many messages come in. */
const REDRAW_MS = 100;

/** The personal chats of the open profile. There is one for each profile scope; a closed one is never opened again. */
export class Messenger {
  readonly dialogs = new Map<string, Dialog>();
  readonly presence = new Map<string, PeerPresence>();
  server: ServerState = 'checking';
  /** Always replaced, never changed in place. */
  blocked: ReadonlySet<string> = new Set();
  closed = false;
  /** Set once the hub has read what it knew at the last start. */
  identity?: Identity;
  api?: ServerClient;
  /** The origin of the server behind `api`. */
  url = '';
  /** What the server knows this run of the device by. */
  readonly instance = hex(randomBytes(16));

  readonly calls = new DeviceCalls(this.dialogs);
  readonly callLog = new CallLog(this);
  readonly seen = new SeenMarks();
  readonly alerts = new HomeAlerts(this);
  readonly offlineAlerts = new OfflineAlerts(this);
  readonly toast = new Toast();
  readonly histories = new HistoryHydration(this);
  readonly removal = new ContactRemoval(this);
  readonly savedRecord = new SavedRecord(this);

  readonly timetable = new Timetable();
  readonly inboxPace = new InboxPace();
  readonly incoming = new IncomingDeliveryQueue();
  readonly knownEnvelopes = new KnownEnvelopes();
  readonly messagePush = new MessagePush();
  readonly presencePages = new PresencePages(this);
  readonly profileMetadata = new ProfileMetadata(this);

  system?: SystemCalls;
  /** The contact whose chat is on screen. */
  visiblePeer?: string | undefined;
  /** When a message was last heard. */
  soundedAt = 0;

  pollWork?: Promise<void> | undefined;
  /** Calls off the next poll. */
  endTimer = () => {};
  /** Whether the server tells of changes by itself. */
  eventsReady = false;
  /** Whether the last presence got an answer: only then call signals are taken. */
  presenceLease = false;
  nextReception?: ReceptionSnapshot | undefined;
  /** Set while the server is asked who is there: takes messages in without waiting for the answer. */
  receiveMessagesNow?: (() => void) | undefined;
  /** The lists of removed and of blocked people that hold here. */
  privacyApplied: PrivacyMarks = { removals: '', blocks: '' };
  /** Called once, when the first lists since the start hold here. */
  readonly listsApplied = createListeners();
  /** The stored contacts; nothing after a change. */
  contacts?: readonly Contact[] | undefined;
  /** When the user's other devices were last asked for the contact who writes. */
  newcomersAt = 0;
  readonly backgroundWork = createSingleFlight<void>();
  /** Ends what `start` began. */
  readonly watches: (() => void)[] = [];

  // Operations that lie in the files of their areas, each written with `this: Messenger`.
  readonly start = hubLifeOperations.start;
  readonly close = hubLifeOperations.close;
  readonly isForegroundChat = readMarksOperations.isForegroundChat;
  readonly markRead = readMarksOperations.markRead;
  readonly replaceBlocklist = blockedContactsOperations.replaceBlocklist;
  readonly applyBlocklist = blockedContactsOperations.applyBlocklist;
  readonly readyDialog = screenRequestsOperations.readyDialog;
  readonly dismissToast = screenRequestsOperations.dismissToast;
  readonly updateContactSound = screenRequestsOperations.updateContactSound;
  readonly linkPreview = screenRequestsOperations.linkPreview;
  readonly wake = wakeRequestsOperations.wake;
  readonly wakeInbox = wakeRequestsOperations.wakeInbox;
  readonly refreshOpenedNativeChat = wakeRequestsOperations.refreshOpenedNativeChat;
  readonly requestWake = wakeRequestsOperations.requestWake;
  readonly poll = wakeRequestsOperations.poll;
  readonly drainCandidateAcks = wakeRequestsOperations.drainCandidateAcks;
  readonly prepareNextReception = receptionSnapshotOperations.prepareNextReception;
  readonly snapshotCurrent = receptionSnapshotOperations.snapshotCurrent;
  readonly runPoll = receptionLoopOperations.runPoll;
  readonly inboxDue = receptionLoopOperations.inboxDue;
  readonly refresh = refreshOperations.refresh;
  readonly refreshPresence = presenceOperations.refreshPresence;
  readonly receiveNativeWake = nativeWakeOperations.receiveNativeWake;
  readonly call = messengerCallsOperations.call;
  readonly accept = messengerCallsOperations.accept;
  readonly hangup = messengerCallsOperations.hangup;
  readonly dismissBusy = messengerCallsOperations.dismissBusy;
  readonly endNativeCall = nativeCallEndOperations.endNativeCall;

  /** `changed` is called on every change that screens must see; `sound` plays an alert, by the contact's own switch. */
  constructor(
    readonly changed: () => void,
    readonly sound: (kind: 'message' | 'sent' | 'missed', contactSound: () => boolean | undefined) => void,
  ) {}

  /** Tells the screens and the phone's call service of a change; a closed hub tells nobody. */
  emit(): void {
    if (this.closed) return;
    this.changed();
    this.system?.sync();
  }

  /** `emit` for changes that come in bunches. */
  readonly emitSoon = pacedCalls(() => this.emit(), REDRAW_MS);

  /** Resolves when what the next start has to know is stored. */
  saveLocal(): Promise<void> {
    return this.savedRecord.save();
  }

  get publicKey(): string | undefined {
    return this.identity?.publicKey;
  }
}
