import type { VideoStreams } from '@/calls/session/peer-session';
import { liveCall } from '@/calls/state/call-state';
import type { CallAudioOutputs } from '@/native/android-runtime';
import type { Conversation } from '../conversation/conversation';

const OVER = 'Разговор завершён.';

export const callControlsOperations = {
  /** A call that has no connection yet begins like that. */
  mute(this: Conversation, localMuted: boolean): void {
    this.peerSession?.mute(localMuted);
    this.setCall({ ...this.call, localMuted });
  },

  async recoverMicrophone(this: Conversation): Promise<void> {
    await this.peerSession?.recoverMicrophone();
  },

  /** Lets the peer be heard again. */
  async resumeAudio(this: Conversation): Promise<void> {
    await this.peerSession?.resumeAudio();
  },

  async audioOutputs(this: Conversation): Promise<CallAudioOutputs> {
    if (!this.peerSession) throw new Error('Сначала начните разговор.');
    return this.peerSession.audioOutputs();
  },

  /** Gives the outputs after the switch. */
  async selectAudioOutput(this: Conversation, output: string): Promise<CallAudioOutputs> {
    if (!this.peerSession) throw new Error(OVER);
    return this.peerSession.selectAudioOutput(output);
  },

  videoStreams(this: Conversation): VideoStreams {
    return this.peerSession?.videoStreams() ?? {};
  },

  async setCameraEnabled(this: Conversation, isEnabled: boolean): Promise<void> {
    if (!this.peerSession) throw new Error(OVER);
    await this.peerSession.setCameraEnabled(isEnabled);
  },

  async switchCamera(this: Conversation): Promise<void> {
    if (!this.peerSession) throw new Error(OVER);
    await this.peerSession.switchCamera();
  },

  /** While the two watch something together, the picture of their call gives way to it. */
  setTogetherCallAdaptation(this: Conversation, session: string, isEnabled: boolean): void {
    if (this.closed || session !== this.call.session || !this.call.video || !liveCall(this.call)) return;
    this.togetherAdaptiveSession = isEnabled ? session : undefined;
    this.peerSession?.setTogetherCallAdaptation(isEnabled);
  },
};
