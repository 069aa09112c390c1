import { findNativeModule } from './find-module';
import { androidRuntimeStandIn } from './stand-ins/android-runtime';

/** What the phone's service needs to reach the server without the interface. */
export type ReceptionAccess = { url: string; token: string; owner: string; language: string };

/** Each member may be missing: then the system can't tell. */
export type NativeNotificationStatus = {
  permission?: boolean;
  running?: boolean;
  callScreen?: boolean;
  appForeground?: boolean;
  fullScreen?: boolean;
  callsVisible?: boolean;
  batteryUnrestricted?: boolean;
  backgroundRestricted?: boolean;
};

/** What the user did on a notification or on the system's call screen. Any kind but those named ends the call. */
export type AndroidAction = {
  id: string;
  kind: 'open' | 'answer' | 'mute' | 'camera' | (string & {});
  session?: string;
  peer?: string;
  groupId?: string;
  envelopeId?: string;
  cameraEnabled?: boolean;
};

export type MessageNotification = {
  id: string;
  title: string;
  body: string;
  sound: boolean;
  vibration: boolean;
  soundUri: string;
  soundName: string;
  owner?: string;
  peer?: string;
  groupId?: string;
  envelopeId?: string;
  name?: string;
  together?: boolean;
  personalSound?: boolean;
};

export type AudioRoute = 'receiver' | 'speaker';

export type CallAudioOutputs = {
  supported: boolean;
  picker?: boolean;
  selected: string;
  devices: { id: string; kind: string }[];
  notice?: string;
};

export type CallPresentation = {
  label: string;
  route: string;
  startedAt: number;
  muted: boolean;
  camera: string;
  localStream: string;
  remoteStream: string;
  cameraFacing: string;
  photo: string;
  colors: object;
  scale: number;
};

export type SetupPromptTexts = { title: string; message: string; allow: string; later: string; error: string };

/** An item of the phone's gallery as its picker names it. */
export type GalleryItem = { uri: string; name: string; mimeType?: string; size?: number };

export type RetainedVideo = { uri: string; size: number; owned: boolean; needsCopy: boolean };

/** Each event with the record that it carries. */
export type AndroidRuntimeEvents = {
  wake: { topic: 'personal' | 'groups' | 'ready' | 'closed' | 'task-removed' | 'push-token' | (string & {}) };
  callAction: unknown;
  notificationOpen: unknown;
  receptionCancelled: { workId: string };
  recordingAudioLost: { owner: string };
  setup: unknown;
  /** The call's audio devices, route or focus changed. */
  changed: unknown;
};

type Events = {
  addListener<Name extends keyof AndroidRuntimeEvents>(
    event: Name,
    listener: (record: AndroidRuntimeEvents[Name]) => void,
  ): { remove(): void };
};

type Reception = {
  notificationStatus(): Promise<NativeNotificationStatus>;
  startBackground(access: ReceptionAccess & { forceService: boolean }): Promise<void>;
  stopBackground(): Promise<void>;
  prepareReceptionWork?(workId: string, access: ReceptionAccess): Promise<void>;
  cancelReceptionWork?(): Promise<void>;
  receptionWorkAllowed?(workId: string): Promise<boolean>;
  completeReceptionWork?(workId: string): Promise<void>;
  completeReceptionWorkFallback?(workId: string, success: boolean): Promise<void>;
  /** Whether the push that woke the app may still be worked on. */
  pushWakeAllowed?(): Promise<boolean>;
  /** Whether the phone's own service receives call signals now. */
  signalReceptionAllowed?(): Promise<boolean>;
  /** `id` is the work's id, or the session's where the wake named no work. */
  completePushWork?(id: string): Promise<void>;
  /** Records a step of reception or of a call, named in lower-case words joined by hyphens. */
  receptionTrace?(label: string): Promise<void>;
  receptionDiagnostics?(): Promise<unknown>;
  clearReceptionDiagnostics?(): Promise<void>;
};

type Push = {
  /** Null while the platform has given no token yet. */
  pushRegistration?(): Promise<{ installation: string; token: string } | null>;
  setPushAutoInit?(on: boolean): Promise<void>;
  setPushOnly?(on: boolean): Promise<void>;
  pushRegistrationWorkAllowed?(workId: string): Promise<boolean>;
  completePushRegistrationWork?(workId: string, success: boolean): Promise<void>;
  cancelPushRegistrationWork?(): Promise<void>;
};

type Notifications = {
  requestNotifications(): Promise<unknown>;
  /** Posts a notification, or replaces the one of the same id. */
  notifyMessage(notification: MessageNotification): Promise<void>;
  /** The notification's id; for a whole group "group:" and the group's id. */
  clearMessage(id: string): Promise<void>;
  /** Takes the oldest waiting action; nothing when there is none. */
  consumeAction(): Promise<AndroidAction | null | undefined>;
  /** A whole number from 0 to 999999. */
  setBadge?(count: number): Promise<void>;
  /** At most 1000 ids. */
  clearReadMessages?(owner: string, eventIds: string[]): Promise<void>;
  /** What this side has announced already. */
  messageAlertSnapshot?(): Promise<unknown>;
  notifyMissedCall?(call: {
    owner: string;
    session: string;
    peer: string;
    name: string;
    video: boolean;
  }): Promise<void>;
};

type SystemCallOperations = {
  outgoingCall(call: { session: string; peer: string; name: string; video: boolean; expiresAt: number }): Promise<void>;
  /** A new report of the same session replaces the earlier one. */
  reportIncomingCall(call: {
    session: string;
    peer: string;
    name: string;
    video: boolean;
    expiresAt: number;
    ringtoneUri: string;
    sound: boolean;
    vibration: boolean;
    preferred: AudioRoute;
  }): Promise<void>;
  connectedCall(session: string, video: boolean): Promise<void>;
  /** Succeeds for sessions that were never reported, too. */
  finishCall(session: string): Promise<void>;
  answeringCall?(session: string): Promise<void>;
  presentCall?(session: string, presentation: CallPresentation): Promise<void>;
  callConnectedSound?(session: string, sound: boolean): Promise<void>;
  callVisibility?(): Promise<{ callScreen: boolean; appForeground?: boolean }>;
  notifyCallPreview?(
    workId: string,
    preview: {
      owner: string;
      session: string;
      name: string;
      expiresAt: number;
      ringtone: string;
      sound: boolean;
      vibration: boolean;
    },
  ): Promise<void>;
};

type Audio = {
  beginAudio(preferred: AudioRoute): Promise<void>;
  endAudio(): Promise<void>;
  outputs(): Promise<CallAudioOutputs>;
  /** The outputs after the switch. */
  select(id: string): Promise<CallAudioOutputs>;
  /** Rings until the next `ring` or `stopRinging`. Without a ringtone's address it plays the phone's own tone of that kind. */
  ring(kind: string, ringtoneUri: string, sound: boolean, vibration: boolean, preferred: AudioRoute): Promise<void>;
  stopRinging(): Promise<void>;
  /** True when the alert plays. */
  playAlert(soundUri: string): Promise<boolean>;
  stopAlert(): Promise<void>;
  ringtoneUri?(ringtone: string): Promise<string>;
  playSentAlert?(soundUri: string): Promise<boolean>;
  /** True when this side took the alert over; it may then play in the background. */
  playMessageAlert?(soundUri: string, kind: 'message' | 'sent'): Promise<boolean>;
  /** Resolves once the recording focus is held for that owner id; a loss comes as "recordingAudioLost". */
  beginRecordingAudio(owner: string): Promise<void>;
  endRecordingAudio(owner: string): Promise<void>;
};

type Gallery = {
  /** A private copy in the cache folder. Fails above `mostBytes` with a text that names the limit. */
  copyPickedMedia(uri: string, name: string, mostBytes: number): Promise<{ uri: string; size: number }>;
  /** The size of the source, counted up to `cap`. */
  measurePickedVideo(uri: string, cap: number): Promise<number>;
  retainPickedVideo?(
    uri: string,
    name: string,
    mostBytes: number,
    requireLocalVideo: boolean,
    reservedBytes: number,
  ): Promise<RetainedVideo>;
  /** An empty list: nothing chosen. No list: the caller opens the system's picker. */
  pickChatGallery?(limit: number, options: { [key: string]: string }): Promise<GalleryItem[] | null | undefined>;
};

type Setup = {
  /** True when a prompt is shown, false when there is nothing to ask. */
  requestFullScreenSetup?(owner: string, texts: SetupPromptTexts): Promise<boolean>;
  cancelFullScreenSetup?(): Promise<void>;
  requestBadgeSetup?(owner: string, texts: SetupPromptTexts): Promise<boolean>;
  cancelBadgeSetup?(): Promise<void>;
  openFullScreenSettings?(): Promise<void>;
  openCallNotificationSettings?(): Promise<void>;
  /** The processor types of this phone, best first. */
  readonly supportedAbis?: readonly string[];
};

/** What a messenger needs of the phone's system. An operation marked optional may be missing: callers skip it. */
export type AndroidRuntime = Events & Reception & Push & Notifications & SystemCallOperations & Audio & Gallery & Setup;

export function androidRuntime(): AndroidRuntime {
  return findNativeModule<AndroidRuntime>('RuzeZivuvorIzovera') ?? androidRuntimeStandIn;
}
