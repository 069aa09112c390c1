import { raceAbort } from '@/basics/abort';
import type { IceSignal } from '@/model/calls/ice-signal';
import { initialRoutingSdp } from '@/model/calls/ice-signal';
import {
  assertSessionDescription,
  OPUS_FORMAT,
  type SessionDescription,
  VIDEO_COMPATIBILITY_MESSAGE,
} from '@/model/calls/session-description';
import type { TogetherEnvelopeRef } from '@/model/messages/message-records';
import type { CallAudioOutputs } from '@/native/android-runtime';
import type { MediaSender } from '@/platform/peer-connection';
import { watchCallNetwork } from '../devices/network-watch';
import { type CallConnection, type CallRouting, createPeer, relayConfiguration } from '../devices/peer-configuration';
import { beginCallDiagnostic, type CallDiagnostic } from '../quality/diagnostics';
import { VoiceQualityController } from '../quality/voice-controller';
import { CallMedia, type Tell } from './call-media';
import { gathered } from './gathering';
import { type Description, IceFlow } from './ice-flow';
import type { PeerSession, PeerSessionOptions, VideoQualityMode, VideoStreams, VoiceQualityMode } from './peer-session';
import { RouteWatch } from './route-watch';
import { MAX_CALL_VIDEO_BITRATE, opusDescription, videoDescription } from './sdp-profile';
import { sentSdp } from './sent-sdp';

const CANCELLED = 'Вызов отменён.';
const HIGHEST_VOICE_RATE = 64;
/** So long a connection that nobody restores may be lost. */
const LONGEST_LOSS = 10_000;

const STATUS: { readonly [state: string]: string } = {
  new: 'Готовим соединение',
  connecting: 'Соединяем устройства…',
  connected: 'Соединение установлено',
  disconnected: 'Связь прервана. Ожидаем восстановления…',
  failed: 'Связь прервана. Проверяем выбранный путь…',
  closed: 'Соединение закрыто',
};

export function openPeerSession(options: PeerSessionOptions): PeerSession {
  return new OpenPeerSession(options);
}

class OpenPeerSession implements PeerSession {
  private session = '';
  private isVideo = false;
  private isCaller = false;
  /** The candidates travel by themselves, and a connection that is lost is restored. */
  private isTrickle = false;
  private routing: CallRouting;
  private connection: CallConnection | undefined;
  private ice: IceFlow | undefined;
  private routes: RouteWatch | undefined;
  private voice: VoiceQualityController | undefined;
  private voiceChoice: { mode: VoiceQualityMode; fixed?: number | undefined; ceiling: number };
  private diagnostic: CallDiagnostic | undefined;
  private hasConnected = false;
  private loss: ReturnType<typeof setTimeout> | undefined;
  private unwatchNetwork = () => {};
  private readonly life = new AbortController();
  private readonly media: CallMedia;

  constructor(private readonly options: PeerSessionOptions) {
    this.routing = options.routing;
    this.voiceChoice = { mode: options.qualityMode, ceiling: HIGHEST_VOICE_RATE };
    this.media = new CallMedia({
      tell: this.tell,
      isClosed: this.isClosed,
      isConnected: () => this.connection?.connectionState === 'connected',
      note: state => this.diagnostic?.state(state),
    });
  }

  offer(
    session: string,
    voice: boolean,
    video = false,
    trickle = false,
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<SessionDescription> {
    return this.negotiate(async () => {
      this.isCaller = true;
      this.isTrickle = trickle;
      if (!trickle) this.routing = 'relay';
      const connection = await this.initialize({ session, voice, video, togetherEnvelope });
      return this.describe(connection, 'offer', togetherEnvelope);
    });
  }

  accept(offer: SessionDescription): Promise<SessionDescription> {
    return this.negotiate(async () => {
      this.check(offer);
      if (offer.type !== 'offer') throw new Error('Ожидалось приглашение.');
      this.isTrickle = offer.iceProtocol === 2;
      if (!this.isTrickle || offer.callRouting !== 'direct-preferred') this.routing = 'relay';
      const connection = await this.initialize(offer, offer.sdp);
      const answer = await this.describe(connection, 'answer');
      this.begin();
      await this.ice?.remoteReady();
      return answer;
    });
  }

  applyAnswer(answer: SessionDescription): Promise<void> {
    return this.negotiate(async () => {
      const { connection, options } = this;
      if (!connection) throw new Error(CANCELLED);
      if (this.isTrickle && answer.iceProtocol !== 2) {
        throw new Error('Версия звонка изменилась. Обновите «RUVI» у собеседника и повторите вызов.');
      }
      if (this.isVideo !== (answer.video === true)) throw new Error(VIDEO_COMPATIBILITY_MESSAGE);
      this.check(answer);
      if (answer.type !== 'answer' || answer.session !== this.session || !answer.voice) {
        throw new Error('Ответ относится к другому соединению.');
      }
      if (this.routing === 'direct-preferred' && answer.callRouting !== 'direct-preferred') {
        this.routing = 'relay';
        connection.setConfiguration(relayConfiguration(options.mode, options.iceServers));
      }
      await this.applyRemote(connection, answer);
      this.ice?.releaseCandidates();
      await this.ice?.remoteReady();
      this.begin();
    });
  }

  async receiveIce(signal: IceSignal): Promise<void> {
    if (!this.ice) return;
    try {
      // A connection that closes leaves what it was doing undone, without a word.
      await raceAbort(this.ice.receive(signal), this.life.signal, CANCELLED);
    } catch (failure) {
      if (!this.isClosed()) throw failure;
    }
  }

  mute(isMuted: boolean): void {
    this.media.microphone.mute(isMuted);
  }

  recoverMicrophone(): Promise<void> {
    return this.media.microphone.recover();
  }

  resumeAudio(): Promise<void> {
    return this.media.sound.recover();
  }

  audioOutputs(): Promise<CallAudioOutputs> {
    return this.media.sound.outputs();
  }

  selectAudioOutput(output: string): Promise<CallAudioOutputs> {
    return this.media.sound.select(output);
  }

  setQuality(mode: VoiceQualityMode, fixed?: number, ceiling = HIGHEST_VOICE_RATE): void {
    this.voiceChoice = { mode, fixed, ceiling };
    this.voice?.select(mode, fixed, ceiling);
  }

  setVideoQuality(mode: VideoQualityMode, ceiling?: number): void {
    this.media.budget.select(mode, ceiling, !this.connection);
    void this.media.camera.adapt();
  }

  setTogetherCallAdaptation(isEnabled: boolean): void {
    if (this.isClosed()) return;
    this.media.budget.followTogether(isEnabled);
    void this.media.camera.adapt();
  }

  setCameraEnabled(isEnabled: boolean): Promise<void> {
    return this.media.camera.setEnabled(isEnabled);
  }

  switchCamera(): Promise<void> {
    return this.media.camera.switch();
  }

  videoStreams(): VideoStreams {
    return this.media.streams;
  }

  close(): void {
    if (this.isClosed()) return;
    this.life.abort();
    this.diagnostic?.state('closed');
    this.diagnostic?.close();
    this.routes?.close();
    this.unwatchNetwork();
    this.ice?.close();
    this.voice?.close();
    clearTimeout(this.loss);
    this.media.close();
    this.connection?.close();
  }

  private readonly isClosed = () => this.life.signal.aborted;

  private readonly tell: Tell = (name, ...values) => {
    if (!this.isClosed()) (this.options.callbacks[name] as (...values: unknown[]) => void)(...values);
  };

  private readonly trace = (label: string): void => {
    try {
      this.tell('trace', label);
    } catch {
      // No call depends on who looks on.
    }
  };

  /** Ends the call from this side. */
  private giveUp(reason: string, status?: string): void {
    if (this.isClosed()) return;
    this.close();
    const { callbacks } = this.options;
    if (status) callbacks.status(status);
    callbacks.ended(reason);
  }

  /** Without an agreement there is no call. When it is closed meanwhile nobody waits for what the devices still do. */
  private async negotiate<Result>(agree: () => Promise<Result>): Promise<Result> {
    try {
      if (this.isClosed()) throw new Error(CANCELLED);
      return await raceAbort(agree(), this.life.signal, CANCELLED);
    } catch (failure) {
      this.close();
      throw failure;
    }
  }

  private check(description: SessionDescription): void {
    assertSessionDescription(description);
    if (this.options.mode !== 'vps-relay' && / typ relay(\s|$)/.test(description.sdp)) {
      throw new Error('Собеседник предложил ретрансляцию, запрещённую вашим режимом.');
    }
  }

  /** Opens the connection and the own devices. `offer` is the contact's SDP. */
  private async initialize(
    { session, voice, video = false, togetherEnvelope }: Omit<SessionDescription, 'type' | 'sdp'>,
    offer?: string,
  ): Promise<CallConnection> {
    if (!voice) {
      throw new Error(video ? 'Видеозвонок требует голосового соединения.' : 'В соединении нет голосовой дорожки.');
    }
    const { mode, iceServers } = this.options;
    const { media, trace } = this;
    const configuration = relayConfiguration(mode, iceServers, this.routing);
    this.session = session;
    this.isVideo = video;
    this.diagnostic = beginCallDiagnostic();
    const connection = createPeer(configuration);
    this.connection = connection;
    const routes = this.watchRoute(connection);
    // It learns of a change before the session does.
    if (this.isTrickle) this.startIce(connection);
    this.watchConnection(connection, routes);
    media.prepare(video, video || togetherEnvelope ? 'speaker' : 'receiver');
    if (offer !== undefined) await this.applyRemote(connection, { type: 'offer', sdp: offer });
    if (this.isClosed()) throw new Error(CANCELLED);
    if (video) media.camera.attach(videoSender(connection, offer === undefined));

    trace('js-rtc-microphone-start');
    const sender = await media.capture(connection);
    trace('js-rtc-microphone-done');
    this.voice = new VoiceQualityController({
      connection,
      sender,
      ...this.voiceChoice,
      report: report => this.tell('quality', report),
      readStats: routes.readStats,
      sample: sample => this.diagnostic?.sample(sample),
      videoSample: sample => this.diagnostic?.videoSample(sample),
      observeVideo: (sample, audioRate) => media.observe(sample, audioRate),
    });
    if (video) {
      trace('js-rtc-camera-start');
      // Whoever is called may have none, and can talk all the same.
      await (offer === undefined ? media.camera.startFirst() : media.camera.tryFirst());
      trace('js-rtc-camera-done');
    }
    return connection;
  }

  /** Makes the own description, and gives it as the contact is to get it. */
  private async describe(
    connection: CallConnection,
    type: Description['type'],
    togetherEnvelope?: TogetherEnvelopeRef,
  ): Promise<SessionDescription> {
    this.trace('js-rtc-local-start');
    const { sdp } = type === 'offer' ? await connection.createOffer() : await connection.createAnswer();
    await connection.setLocalDescription(ownDescription(type, sdp));
    this.trace('js-rtc-local-done');
    if (!this.isTrickle) await gathered(connection);
    const description: SessionDescription = {
      type,
      // Whoever is called hears of the caller's addresses once they have accepted.
      sdp: type === 'offer' ? initialRoutingSdp(connection.localDescription?.sdp ?? '') : sentSdp(connection),
      session: this.session,
      voice: true,
      ...(this.isVideo && { video: true }),
      audioFormat: OPUS_FORMAT,
      ...(this.isTrickle && { iceProtocol: 2 }),
      callRouting: this.routing,
      ...(togetherEnvelope && { togetherEnvelope }),
    };
    this.check(description);
    return description;
  }

  private async applyRemote(connection: CallConnection, { type, sdp }: Description): Promise<void> {
    this.trace('js-rtc-remote-start');
    await connection.setRemoteDescription({ type, sdp });
    this.trace('js-rtc-remote-done');
  }

  /** Both sides have agreed on the call. */
  private begin(): void {
    this.voice?.start();
    void this.media.camera.adapt();
  }

  private startIce(connection: CallConnection): void {
    const { session, options, tell } = this;
    const ice = new IceFlow(connection, session, this.isCaller, {
      send: signal => options.callbacks.ice(signal),
      refresh: async () =>
        relayConfiguration(options.mode, await options.callbacks.refreshIce(), this.routing).iceServers,
      holdCandidates: this.isCaller && this.routing === 'direct-preferred',
      description: (type, sdp, isRemote) => {
        const video = this.isVideo && { video: true };
        this.check({ type, sdp, session, voice: true, ...video, audioFormat: OPUS_FORMAT, iceProtocol: 2 });
        return isRemote ? { type, sdp } : ownDescription(type, sdp);
      },
      status: isRecovering => {
        this.diagnostic?.state(isRecovering ? 'recovering' : 'ice-restored');
        tell('recovering', isRecovering);
        if (isRecovering) tell('status', 'Восстанавливаем соединение…');
        else void this.routes?.inspect();
      },
      failed: () => this.giveUp('Не удалось восстановить соединение. Позвоните ещё раз.'),
    });
    this.ice = ice;
    this.unwatchNetwork = watchCallNetwork(() => ice.networkChanged());
  }

  private watchRoute(connection: CallConnection): RouteWatch {
    const { tell, isClosed, trace } = this;
    this.routes = new RouteWatch({
      connection,
      routing: () => this.routing,
      isClosed,
      route: route => {
        this.diagnostic?.state(route);
        tell('route', route);
      },
      status: text => tell('status', text),
      traffic: sent => tell('traffic', sent),
      connected: () => this.reportConnected(connection),
      forbidden: () =>
        this.giveUp(
          'Выбранный способ связи недоступен.',
          'Соединение остановлено: маршрут не соответствует выбранному режиму.',
        ),
      trace,
    });
    return this.routes;
  }

  private watchConnection(connection: CallConnection, routes: RouteWatch): void {
    connection.addEventListener('connectionstatechange', () => this.follow(connection, routes));
    connection.addEventListener('iceconnectionstatechange', () => {
      const { iceConnectionState: state } = connection;
      if (state === 'checking') this.trace('js-rtc-ice-checking');
      if (state === 'connected' || state === 'completed') this.trace('js-rtc-ice-connected');
    });
    // Everything but sound and picture goes through the server.
    connection.addEventListener('datachannel', ({ channel }) => channel.close());
    connection.addEventListener('track', ({ track }) => {
      if (track && !this.isClosed()) this.media.receive(track);
    });
  }

  private follow(connection: CallConnection, routes: RouteWatch): void {
    if (this.isClosed()) return;
    const { connectionState: state } = connection;
    this.diagnostic?.state(state);
    if (state !== 'connected') {
      routes.report('unknown');
      this.media.budget.reset();
    }
    this.tell('status', STATUS[state] ?? 'Проверяем соединение');
    if (state === 'connected') {
      clearTimeout(this.loss);
      this.loss = undefined;
      this.trace('js-rtc-connected');
      this.reportConnected(connection);
      void routes.inspect();
    } else if (!this.ice && (state === 'failed' || state === 'disconnected')) {
      this.loss ??= setTimeout(
        () =>
          this.giveUp('Не удалось соединить звонок. Попробуйте снова.', 'Выбранный путь недоступен. Режим сохранён.'),
        LONGEST_LOSS,
      );
    }
  }

  private reportConnected(connection: CallConnection): void {
    if (this.hasConnected || connection.connectionState !== 'connected') return;
    this.hasConnected = true;
    this.tell('connected');
  }
}

/** A description with the sound and picture that all our apps send. */
function ownDescription(type: Description['type'], sdp: string | undefined): Description {
  return videoDescription(opusDescription({ type, sdp }), MAX_CALL_VIDEO_BITRATE);
}

/** What sends the own picture. It is there from the start, also without a camera. */
function videoSender(connection: CallConnection, isCaller: boolean): MediaSender {
  if (isCaller) return connection.addTransceiver('video', { direction: 'sendrecv' }).sender;
  const offered = connection.getTransceivers().find(({ receiver }) => receiver.track?.kind === 'video');
  if (!offered) throw new Error(VIDEO_COMPATIBILITY_MESSAGE);
  offered.direction = 'sendrecv';
  return offered.sender;
}
