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
import type { ConversationCalls } from './conversation-calls';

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

/** Opens the connection of the call that began in `epoch`; with `offer` that of the peer's call. */
export async function newSession(
  calls: ConversationCalls,
  epoch: number,
  offer?: SessionDescription,
): Promise<PeerSession> {
  if (!provided) throw new Error('Не удалось начать звонок. Попробуйте снова.');
  if (calls.peerSession) throw new Error('Сначала завершите текущий звонок.');
  const { server, mode } = calls.chat;
  if (!server) throw new Error('Сервер пока недоступен. Попробуйте через несколько секунд.');
  const { open, quality } = provided;
  const mayBeDirect = !offer || (offer.iceProtocol === 2 && offer.callRouting === 'direct-preferred');
  const [iceServers, policy, qualityMode] = await Promise.all([
    server.iceServers(),
    mayBeDirect ? server.getCallRouting() : undefined,
    quality.loadVoiceQuality(),
  ]);
  if (calls.epoch !== epoch) throw new Error('Вызов отменён.');
  const session = open({
    mode,
    iceServers,
    callbacks: callbacksOf(calls, epoch),
    qualityMode,
    routing: policy?.routing ?? 'relay',
  });
  calls.peerSession = session;
  calls.cleanupQuality = followQuality(session, quality);
  const { localMuted, video } = calls.call;
  // Said before there was anything to mute.
  if (localMuted) session.mute(true);
  if (video && calls.togetherAdaptiveSession === calls.call.session) session.setTogetherCallAdaptation(true);
  return session;
}

/** Lets the peer know that a call is over without anybody having hung up. */
export function tellEnded({ chat }: ConversationCalls, session: string): void {
  chat.transmit(chat.packet('hangup', { session })).catch(() => chat.hooks.untold(session, 'ended'));
}

/** The two are no longer busy for others. */
export function releaseClaim({ chat: { server }, call }: ConversationCalls): void {
  if (server?.instance) server.releaseCall(call.session, server.instance).catch(() => {});
}

/** What a session tells of a call that is over has no effect. */
function callbacksOf(calls: ConversationCalls, epoch: number): PeerSessionCallbacks {
  const { chat } = calls;
  const whileCurrent =
    <Values extends unknown[]>(act: (...values: Values) => void) =>
    (...values: Values) => {
      if (calls.epoch === epoch) act(...values);
    };
  const show = (change: Partial<CallState>) => calls.setCall({ ...calls.call, ...change });
  const share = (change: Partial<CallState>) => {
    show(change);
    calls.shareMediaState();
  };
  return {
    async ice(signal) {
      if (calls.epoch === epoch) await chat.transmit(chat.packet('ice', signal));
    },
    refreshIce: () => chat.server!.iceServers(),
    recovering: whileCurrent(isRecovering => {
      calls.recoveringIce = isRecovering;
      show({});
    }),
    status: whileCurrent(text => chat.hooks.status(text)),
    audioBlocked: chat.hooks.audioBlocked,
    microphone: whileCurrent(microphone => share({ microphone })),
    background: whileCurrent(background => share({ background })),
    awake: whileCurrent(screenAwake => show({ screenAwake })),
    camera: whileCurrent((camera, cameraFacing, cameraTrouble) => share({ camera, cameraFacing, cameraTrouble })),
    videoChanged: whileCurrent(() => show({})),
    videoAdaptation: whileCurrent(videoAdaptation => share({ videoAdaptation })),
    quality: whileCurrent(quality => show({ quality })),
    route: whileCurrent(route => show({ route })),
    traffic: whileCurrent(({ audio, video }) => {
      const { phase, session } = calls.call;
      if (phase === 'active') chat.server?.reportMedia(session, audio, video).catch(() => {});
    }),
    connected: whileCurrent(() => {
      clearTimeout(calls.deadline);
      share({ phase: 'active', startedAt: calls.call.startedAt ?? Date.now() });
    }),
    trace: whileCurrent(nativeReceptionTrace),
    ended: whileCurrent(reason => {
      calls.finish(reason);
      tellEnded(calls, calls.call.session);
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
