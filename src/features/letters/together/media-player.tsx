/*
 * Plays the films and sounds of letters, alone or beside a call. What the hub says of the call
 * decides whether playing is allowed; `play` is the one way to start, and it settles sound, call
 * and microphone before the video is toggled. Effects pause the player when the call changes or
 * the microphone comes on. A variable shared by all players remembers for which of them the
 * microphone rests, so one that stops doesn't switch it on while another is heard.
 */
import { useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { OpenMedium } from '@/chat/letters/letter-media';
import { t } from '@/core/i18n/language';
import { isEnvelopeReel } from '@/model/letters/social-bundle';
import { emptyVoiceWaveform } from '@/model/letters/voice-waveform';
import { VideoView } from '@/platform/video-view';
import { AndroidVoiceMessageBody } from '@/screens/media/playback/voice-body';
import { nextRate } from '@/screens/media/playback/voice-playback';
import { useVideo } from '@/screens/media/video/use-video';
import { SeekBar } from '@/screens/media/viewer/video-bar';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeContentTheme } from '../look/content-paper';
import { EnvelopeMediaFrame } from '../look/media-frame';
import { PaperNote } from './paper-note';

type EnvelopeMediaPlayerProps = {
  item: OpenMedium;
  /** The one with whom the letter is opened, while the two talk: it may play beside that call, and beside no other. */
  caller?: string | undefined;
  /** Something covers it. */
  suspended?: boolean;
};

/** Plays a film or a sound of a letter, also while people talk about it: then without their microphone, or without its sound. */
export function EnvelopeMediaPlayer(props: EnvelopeMediaPlayerProps) {
  // The count is part of the key: a retry mounts a new `Player` with fresh state and a new video,
  // which then starts by itself.
  const [attempt, setAttempt] = useState(0);
  return (
    <Player
      key={`${attempt} ${props.item.uri}`}
      {...props}
      isRetried={attempt > 0}
      onRetry={() => setAttempt(attempt + 1)}
    />
  );
}

function Player({
  item,
  caller,
  suspended = false,
  isRetried,
  onRetry,
}: EnvelopeMediaPlayerProps & { isRetried: boolean; onRetry: () => void }) {
  const paper = useEnvelopeContentTheme();
  const { isAllowed, session, isMuted } = useCallBeside(caller);
  const isHeld = suspended || !isAllowed;
  const isSound = item.kind === 'audio';
  // A sound is audible from the start, a film silent until somebody asks for its sound.
  const [isAudible, setAudible] = useState(isSound);
  const [rate, setRate] = useState(1);
  const [video, status] = useVideo(item.uri, {
    isPreview: false,
    isHeld,
    autoPlay: isRetried,
    interval: 0.25,
    isSound,
  });
  const player = video?.player;
  const { isPlaying, hasFailed, position } = status;
  // The player's duration is in seconds, the item's in milliseconds: 4500 becomes 4.5 until the
  // player knows better. With neither it is 0, which disables the seek bar of a film.
  const duration = status.duration || (item.duration ?? 0) / 1000;

  useEffect(() => player?.setMuted(!isAudible), [player, isAudible]);
  useEffect(() => {
    if (session !== undefined) player?.mixWithOthers();
  }, [player, session]);
  // What began beside one call doesn't go on beside another one, or after it.
  const [begunIn, setBegunIn] = useState(session);
  // Begun in call 'one', it pauses once the session is another or undefined. `play` then takes
  // over the new session, so the two match again.
  useEffect(() => {
    if (begunIn !== session) player?.pause();
  }, [player, begunIn, session]);
  const isHeardInCall = isAudible && session !== undefined;
  // Switching the microphone on while the sound is heard in the call pauses the player, so the
  // other side doesn't get the sound through it.
  useEffect(() => {
    if (isHeardInCall && !isMuted) player?.pause();
  }, [player, isHeardInCall, isMuted]);

  const muteMicrophone = useMicrophoneRest(caller, session, isMuted, isPlaying && isHeardInCall);

  const play = (withSound: boolean) => {
    // Comes before the other checks: a player that failed is replaced, not toggled.
    if (hasFailed) return onRetry();
    if (!video || isHeld) return;
    // The microphone goes off before the film becomes audible; an audible one beside an open
    // microphone would be paused by the effect above.
    if (withSound && session !== undefined) muteMicrophone();
    setAudible(withSound);
    setBegunIn(session);
    // Toggling one that plays would pause it. Here a press on the sound button changes the sound
    // alone.
    if (!isPlaying) video.control.toggle();
  };
  const seek = (seconds: number) => video?.control.seek(seconds);
  const notes = (
    <>
      {isPlaying && isHeardInCall && <PaperNote>{t('Микрофон выключен на время прослушивания.')}</PaperNote>}
      {hasFailed && <PaperNote alert>{t('Не удалось воспроизвести файл. Попробуйте ещё раз.')}</PaperNote>}
    </>
  );

  if (isSound) {
    const waveform = item.waveform ?? emptyVoiceWaveform();
    const ended = status.hasEnded;
    return (
      <View style={styles.player}>
        <AndroidVoiceMessageBody
          fullWidth
          tones={paper}
          playback={{ playing: isPlaying, pending: false, position, duration, rate, ended, error: '', waveform }}
          disabled={isHeld}
          error=""
          onPlay={() => (isPlaying ? player?.pause() : play(true))}
          onSeek={seek}
          onSpeed={() => {
            // The state feeds the label, the player needs its own call. Both take the next rate
            // from the same `rate`, so they agree.
            setRate(nextRate(rate));
            player?.setRate(nextRate(rate));
          }}
          onRetry={onRetry}
        />
        {notes}
      </View>
    );
  }

  const isReel = isEnvelopeReel(item);
  // Only a reel outside of a call starts with sound. A film, or a reel during a call, starts
  // silent even if it was heard before the pause.
  const toggle = () => (isPlaying ? player?.pause() : play(isReel && session === undefined));
  // A paused film counts as silent, so its sound button starts it with sound. On an audible one
  // the same button only takes the sound away.
  const isOn = isPlaying && isAudible;
  const Controls = isReel ? EnvelopeReelControls : FilmControls;
  return (
    <View style={styles.player}>
      <EnvelopeMediaFrame round={isReel}>
        <View style={isReel ? styles.reel : styles.film}>
          {player && <VideoView player={player} fit={isReel ? 'cover' : 'contain'} />}
        </View>
      </EnvelopeMediaFrame>
      <Controls playing={isPlaying} audible={isOn} disabled={isHeld} onPlay={toggle} onSound={() => play(!isOn)} />
      <View style={styles.bar}>
        <SeekBar
          position={position}
          duration={duration}
          disabled={isHeld || !duration}
          color={paper.ink}
          onSeek={seek}
        />
      </View>
      {notes}
    </View>
  );
}

/** The call beside which something is to be played: none, that with `caller`, or one that forbids it. */
function useCallBeside(caller: string | undefined) {
  // Without a call playing is free. During one it is allowed only if `caller` is the peer, the
  // phase is 'active', and the call is neither upgrading nor in the background. The session is
  // given even where playing is forbidden, so a short upgrade holds the player but doesn't look
  // like another call.
  return useHub(hub => {
    if (!hub?.calls.isCalling) return { isAllowed: true, session: undefined, isMuted: false };
    const { active, current, upgrading } = hub.calls;
    const isHere = !upgrading && active === caller && current?.phase === 'active' && !current.background;
    return { isAllowed: isHere, session: current?.session, isMuted: current?.localMuted ?? false };
  });
}

/** A jump in a film stops it for less. */
const REST_MS = 1000;

/** The film or sound for which a microphone rests: the last one that was started. */
let heard: object | undefined;

/**
 * Gives what switches the microphone off, unless people have done that themselves. Once nothing is heard any more it is on
 * again.
 */
function useMicrophoneRest(
  caller: string | undefined,
  session: string | undefined,
  isMuted: boolean,
  isHeard: boolean,
) {
  const messenger = useMessengerSource();
  // An object without content, made once for each player: its identity alone tells whether `heard`
  // is this one.
  const [own] = useState(() => ({}));
  /** The call whose microphone rests. */
  const [resting, setResting] = useState<string>();
  // Reads the hub at the moment of the call, as this also runs from a timer or when the player
  // goes away. `play` lets nobody get here in a call with someone other than `caller`.
  const mute = (isOff: boolean) => messenger.current().hub?.dialogs.get(caller!)?.conversation.calls.mute(isOff);
  const end = useSteadyHandler(() => {
    if (resting === undefined) return;
    setResting(undefined);
    // Whoever went on to another one still listens.
    if (heard !== own) return;
    heard = undefined;
    // A rest that began in an earlier call must not open the microphone of the present one.
    if (resting === session) mute(false);
  });
  useEffect(() => {
    if (isHeard || resting === undefined) return;
    // Playing again within 1000 ms clears the timer, so a jump in the film doesn't flick the
    // microphone on and off.
    const timer = setTimeout(end, REST_MS);
    return () => clearTimeout(timer);
  }, [isHeard, resting, end]);
  // A player that goes away gives the microphone back without waiting.
  useEffect(() => end, [end]);
  // Whoever has switched it on by hand does the next step, too.
  useEffect(() => {
    // With the microphone on, no rest is left to end. Forgetting it here keeps a later mute by
    // hand from being lifted by this player.
    if (isMuted) return;
    heard = undefined;
    setResting(undefined);
  }, [isMuted]);
  return () => {
    // Off with nobody in `heard` means that people muted themselves: nothing is recorded, so
    // nothing is switched on later. If another player had it muted, this one takes over: A starts
    // and `heard` is A, B starts and it is B, and when A's wait ends it finds B and leaves the
    // microphone off.
    if (isMuted && !heard) return;
    heard = own;
    mute(true);
    setResting(session);
  };
}

type ControlsProps = {
  playing: boolean;
  audible: boolean;
  disabled: boolean;
  onPlay: () => void;
  onSound: () => void;
};

/** Below a round film. */
export function EnvelopeReelControls({ playing, audible, disabled, onPlay, onSound }: ControlsProps) {
  const { ink, edge } = useEnvelopeContentTheme();
  // Both buttons share this look, so they fade and lock together while playing is held.
  const look = { size: 22, color: ink, disabled, style: [styles.round, { borderColor: edge }, disabled && styles.off] };
  return (
    <View style={styles.controls}>
      <IconButton {...look} icon={playing ? 'pause' : 'play'} label={playLabel(playing)} onPress={onPlay} />
      <IconButton {...look} icon={audible ? 'speaker' : 'speakerOff'} label={soundLabel(audible)} onPress={onSound} />
    </View>
  );
}

function FilmControls({ playing, audible, disabled, onPlay, onSound }: ControlsProps) {
  return (
    <View style={styles.controls}>
      <TextButton label={playLabel(playing)} disabled={disabled} onPress={onPlay} />
      <TextButton label={soundLabel(audible)} disabled={disabled} onPress={onSound} />
    </View>
  );
}

/**
 * The labels name what a press will do, not the present state.
 */
const playLabel = (isPlaying: boolean) => t(isPlaying ? 'Пауза' : 'Воспроизвести видео');
const soundLabel = (isAudible: boolean) => t(isAudible ? 'Выключить звук' : 'Включить звук');

function TextButton({ label, disabled, onPress }: { label: string; disabled: boolean; onPress: () => void }) {
  const { ink, edge } = useEnvelopeContentTheme();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, { borderColor: edge }, disabled && styles.off]}
    >
      <SectionText matchIos style={[styles.label, { color: ink }]}>
        {label}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  player: { width: '100%', gap: 8 },
  reel: { flex: 1 },
  film: { height: 260 },
  controls: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: 10 },
  round: { borderWidth: 1, borderRadius: 22 },
  button: { minHeight: 44, justifyContent: 'center', paddingHorizontal: 14, borderWidth: 1, borderRadius: 12 },
  label: { fontSize: 15, lineHeight: 20 },
  bar: { flexDirection: 'row', alignItems: 'center' },
  off: { opacity: 0.5 },
});
