import { hasSameMembers } from '@/basics/same-members';
import type {
  PeerSession,
  PeerSessionCallbacks,
  PeerSessionOptions,
  VideoQualityMode,
  VoiceQualityMode,
} from '@/calls/session/peer-session';
import type { CallState } from '@/calls/state/call-state';
import type { SessionDescription } from '@/model/calls/session-description';
import { nativeReceptionTrace } from '@/net/events/reception-trace';
import type { Conversation } from '../conversation/conversation';

/** What calls are held with. */
export type CallSessions = {
  open(options: PeerSessionOptions): PeerSession;
  /** The quality that the user has chosen and the server allows. */
  quality: {
    loadVoiceQuality(): Promise<VoiceQualityMode>;
    /** `ceiling` in kbit/s. */
    effectiveVoiceSelection(): { mode: VoiceQualityMode; ceiling: number };
    watchVoiceQuality(changed: () => void): () => void;
    /** Those who watch hear of what it has read. */
    loadVideoQuality(): Promise<void>;
    videoQuality(): VideoQualityMode;
    /** In bit/s. */
    videoQualityLimit(): number;
    watchVideoQuality(changed: () => void): () => void;
  };
};

let provided: CallSessions | undefined;

/** The app hands these in at its start. Without them a call can neither be placed nor answered. */
export function provideCallSessions(sessions: CallSessions): void {
  provided = sessions;
}

export const canHoldCalls = (): boolean => provided !== undefined;

export const callSessionOperations = {
  /** Opens the connection of the call that began in `epoch`; with `offer` that of the peer's call. */
  async newSession(this: Conversation, epoch: number, offer?: SessionDescription): Promise<PeerSession> {
    if (!provided) throw new Error('Не удалось начать звонок. Попробуйте снова.');
    if (this.peerSession) throw new Error('Сначала завершите текущий звонок.');
    const { server } = this;
    if (!server) throw new Error('Сервер пока недоступен. Попробуйте через несколько секунд.');
    const { open, quality } = provided;
    const mayBeDirect = !offer || (offer.iceProtocol === 2 && offer.callRouting === 'direct-preferred');
    const [iceServers, policy, qualityMode] = await Promise.all([
      server.iceServers(),
      mayBeDirect ? server.getCallRouting() : undefined,
      quality.loadVoiceQuality(),
    ]);
    if (this.epoch !== epoch) throw new Error('Вызов отменён.');
    const session = open({
      mode: this.mode,
      iceServers,
      callbacks: callbacksOf(this, epoch),
      qualityMode,
      routing: policy?.routing ?? 'relay',
    });
    this.peerSession = session;
    this.cleanupQuality = followQuality(session, quality);
    const { localMuted, video } = this.call;
    // Said before there was anything to mute.
    if (localMuted) session.mute(true);
    if (video && this.togetherAdaptiveSession === this.call.session) session.setTogetherCallAdaptation(true);
    return session;
  },
};

/** Lets the peer know, if possible, that a call is over without anybody having hung up. */
export function tellEnded(conversation: Conversation, session: string): void {
  conversation.transmit(conversation.packet('hangup', { session })).catch(() => {});
}

/** What a session tells of a call that is over has no effect. */
function callbacksOf(conversation: Conversation, epoch: number): PeerSessionCallbacks {
  const whileCurrent =
    <Values extends unknown[]>(act: (...values: Values) => void) =>
    (...values: Values) => {
      if (conversation.epoch === epoch) act(...values);
    };
  const show = (change: Partial<CallState>) => conversation.setCall({ ...conversation.call, ...change });
  const share = (change: Partial<CallState>) => {
    show(change);
    conversation.shareMediaState();
  };
  return {
    async ice(signal) {
      if (conversation.epoch === epoch) await conversation.transmit(conversation.packet('ice', signal));
    },
    refreshIce: () => conversation.server!.iceServers(),
    recovering: whileCurrent(isRecovering => {
      conversation.recoveringIce = isRecovering;
      show({});
    }),
    status: whileCurrent(text => conversation.hooks.status(text)),
    audioBlocked: conversation.hooks.audioBlocked,
    microphone: whileCurrent(microphone => share({ microphone })),
    background: whileCurrent(background => share({ background })),
    awake: whileCurrent(screenAwake => show({ screenAwake })),
    camera: whileCurrent((camera, cameraFacing) => share({ camera, cameraFacing })),
    videoChanged: whileCurrent(() => show({})),
    videoAdaptation: whileCurrent(videoAdaptation => share({ videoAdaptation })),
    quality: whileCurrent(quality => show({ quality })),
    route: whileCurrent(route => show({ route })),
    traffic: whileCurrent(({ audio, video }) => {
      const { phase, session } = conversation.call;
      if (phase === 'active') conversation.server?.reportMedia(session, audio, video).catch(() => {});
    }),
    connected: whileCurrent(() => {
      clearTimeout(conversation.deadline);
      share({ phase: 'active', startedAt: conversation.call.startedAt ?? Date.now() });
    }),
    trace: whileCurrent(nativeReceptionTrace),
    ended: whileCurrent(reason => {
      conversation.finish(reason);
      tellEnded(conversation, conversation.call.session);
    }),
  };
}

/** Applies the chosen quality to a session, now and after each change, until the function given back is called. */
function followQuality(session: PeerSession, quality: CallSessions['quality']): () => void {
  const ends = [
    follow(quality.effectiveVoiceSelection, quality.watchVoiceQuality, ({ mode, ceiling }) =>
      session.setQuality(mode, undefined, ceiling),
    ),
    follow(
      () => ({ mode: quality.videoQuality(), ceiling: quality.videoQualityLimit() }),
      quality.watchVideoQuality,
      ({ mode, ceiling }) => session.setVideoQuality(mode, ceiling),
    ),
  ];
  quality.loadVideoQuality().catch(() => {});
  return () => {
    for (const end of ends) end();
  };
}

/** Hands `apply` what `read` gives, now and after each change that makes it another. */
function follow<Selection extends object>(
  read: () => Selection,
  watch: (changed: () => void) => () => void,
  apply: (selection: Selection) => void,
): () => void {
  let applied: Selection | undefined;
  const update = () => {
    const selection = read();
    if (hasSameMembers(selection, applied)) return;
    applied = selection;
    apply(selection);
  };
  update();
  return watch(update);
}
