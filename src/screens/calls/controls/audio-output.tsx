/*
 * Lets the user choose where a call is heard, as one speaker button or as a list of outputs. Both
 * go through `useOutputs`, which makes one output control per mounted component and redraws it
 * when the control's state changes. Presses call the control, which asks the device and publishes
 * a new list or a message; `OutputNotice` shows that message, or a word of patience when a step is
 * slow.
 */
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ConversationCalls } from '@/chat/personal/calls/conversation-calls';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callTexts } from '../call-look';
import { CallControl } from './call-control';
import { createOutputControl, isSwitchable, type OutputControl, sidesOf } from './output-control';

/**
 * How often a following button looks for changed outputs.
 */
const REFRESH_MS = 1000;
/** A switch that takes no longer needs no word. */
const SLOW_MS = 400;

function useOutputs(calls: ConversationCalls) {
  // The initializer runs once per mount, so later `calls` are ignored. That is why users of these
  // components pass the session as key.
  const [control] = useState(() => createOutputControl(calls));
  // `snapshot` returns the same object until something changes, as `useSyncExternalStore`
  // requires: a fresh object at each call would redraw without end.
  return { control, ...useSyncExternalStore(control.watch, control.snapshot) };
}

type SpeakerButtonProps = {
  /** Give it the call's session as its key: another call has other outputs. */
  calls: ConversationCalls;
  /** The buttons before and after it. */
  leading?: ReactNode;
  trailing?: ReactNode;
  /** Both in design units. */
  size?: number;
  gap?: number;
  /** Follows what others change: before a call is connected its outputs come and go. */
  isFollowing?: boolean;
};

/** The button for the loudspeaker, between the others of a call. */
export function SpeakerButton(props: SpeakerButtonProps) {
  // `gap` takes its default from `isFollowing`, which must therefore be unpacked before it. A gap
  // that is passed wins over both defaults, such as the 8 of a low window.
  const { calls, size = 78, isFollowing = false, gap = isFollowing ? 42 : 32 } = props;
  const { control, list, isBusy, message } = useOutputs(calls);
  useEffect(() => {
    // One read is enough here. It marks the control as busy and reports a failure, while `refresh`
    // below does neither. `void` keeps the promise from being returned to React as a cleanup.
    if (!isFollowing) return void control.read();
    void control.refresh();
    // `refresh` skips its turn while an earlier look or a switch is still under way, so slow
    // answers don't pile up.
    const timer = setInterval(control.refresh, REFRESH_MS);
    return () => clearInterval(timer);
  }, [control, isFollowing]);
  // Off until the first list has come.
  const isOn = list !== undefined && sidesOf(list).isSpeakerOn;
  // Holds where both sides can be chosen. Otherwise the button offers to check, because
  // `toggleSpeaker` then begins by reading the list again.
  const label = isOn ? 'Выключить громкую связь' : 'Включить громкую связь';
  return (
    <View style={styles.column}>
      <View style={[styles.row, { gap: uiSize(gap) }]}>
        {props.leading}
        <CallControl
          icon="speaker"
          label={t(isSwitchable(list) ? label : 'Проверить переключение динамика')}
          caption={t('Динамик')}
          size={size}
          isChosen={isOn}
          isDisabled={isFollowing && !list}
          onPress={() => void control.toggleSpeaker()}
        />
        {props.trailing}
      </View>
      <OutputNotice message={message} isBusy={isBusy} />
    </View>
  );
}

/** All outputs of a call, opened by a button. */
export function OutputList({ calls }: { calls: ConversationCalls }) {
  const { control, isBusy, message } = useOutputs(calls);
  const [isOpen, setOpen] = useState(false);
  // `isOpen` is still the value before the press, so the list is read at each opening and not at
  // closing.
  const toggle = () => {
    setOpen(!isOpen);
    if (!isOpen) void control.read();
  };
  return (
    <View style={styles.list}>
      <Button secondary compact onPress={toggle}>
        {t(isOpen ? 'Скрыть выбор звука' : 'Куда выводить звук')}
      </Button>
      {isOpen && (
        <>
          <Outputs control={control} />
          <Button secondary compact disabled={isBusy} onPress={() => void control.read()}>
            {t('Обновить список динамиков')}
          </Button>
        </>
      )}
      <OutputNotice message={message} isBusy={isBusy} />
    </View>
  );
}

function Outputs({ control }: { control: OutputControl }) {
  // This reads the state without subscribing to it. It stays current because `OutputList`
  // subscribes and draws it again; wrapped in `memo` it would go stale, as `control` never
  // changes.
  const { list, isBusy } = control.snapshot();
  if (!list) return null;
  const { speaker, receiver, isSpeakerOn, isReceiverOn } = sidesOf(list);
  // A side the device doesn't have stays in this array without a `device` and is skipped when the
  // buttons are drawn.
  const choices = [
    { device: receiver, isOn: isReceiverOn, name: t('У уха'), label: t('Выбрать звук: У уха') },
    { device: speaker, isOn: isSpeakerOn, name: t('Динамик'), label: t('Выбрать звук: Динамик') },
  ];
  // What is selected comes before what can be switched. A lone speaker with the id `default` and
  // nothing selected is thus reported as chosen, not as a browser without a choice.
  const state = isReceiverOn
    ? 'Выбран выход звука: У уха.'
    : isSpeakerOn
      ? 'Выбран выход звука: Динамик.'
      : isSwitchable(list)
        ? 'Выберите, куда направить звук.'
        : 'Браузер не предоставил выбор между громкой связью и динамиком у уха. Обновите список устройств.';
  return (
    <>
      {list.notice && <SectionText style={callTexts.small}>{t(list.notice)}</SectionText>}
      <SectionText accessibilityLiveRegion="polite" style={callTexts.small}>
        {t(state)}
      </SectionText>
      {list.supported &&
        choices.map(
          ({ device, isOn, name, label }) =>
            device && (
              <Button
                key={device.id}
                secondary
                compact
                label={label}
                disabled={isBusy}
                onPress={() => void control.select(device.id)}
              >
                {(isOn ? '✓ ' : '') + name}
              </Button>
            ),
        )}
    </>
  );
}

function OutputNotice({ message, isBusy }: { message: string; isBusy: boolean }) {
  const [isSlow, setSlow] = useState(false);
  // A step of 300 ms shows nothing; one of 900 ms shows the word from 400 ms until its end. The
  // cleanup also resets `isSlow`, so that the next step waits its own 400 ms.
  useEffect(() => {
    if (!isBusy) return;
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => {
      clearTimeout(timer);
      setSlow(false);
    };
  }, [isBusy]);
  if (isSlow) return <SectionText style={callTexts.small}>{t('Настраиваем звук…')}</SectionText>;
  if (!message) return null;
  return (
    <TransientNotice accessibilityRole="alert" style={callTexts.notice}>
      {t(message)}
    </TransientNotice>
  );
}

const styles = StyleSheet.create({
  column: { alignItems: 'center', gap: uiSize(12) },
  row: { flexDirection: 'row', justifyContent: 'center' },
  list: { gap: uiSize(10) },
});
