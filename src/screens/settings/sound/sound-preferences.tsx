/*
 * Lets people switch sounds, choose tones and listen to them. The outer component loads the stored
 * preferences and shows the rest once they are there. Switches and tone lists alike save through
 * `useSamples`, which knows what is being saved and what is being played, so that a sample waits
 * for a choice still on its way. The screen redraws from the shared preferences, not from copies
 * of its own.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { ThemedSwitch } from '@/ui/kit/controls/themed-switch';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { FailureNotice } from '@/ui/kit/notices/failure-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import {
  type AlertPreferences,
  alertPreferences,
  alertsLoaded,
  loadAlertPreferences,
  saveAlertPreferences,
  watchAlertPreferences,
} from '@/ui/sounds/alert-preferences';
import { previewRingtone, stopPreview } from '@/ui/sounds/tone-preview';
import {
  isToneOf,
  type MessageToneId,
  messageToneNames,
  type RingtoneId,
  ringtoneNames,
  selectedNativeRingtones,
  softRingtones,
} from '@/ui/sounds/tones';
import { colors } from '@/ui/theme/themed-styles';
import { type Choice, Choices } from '../hub/choices';
import { MediaPermissionSettings } from './media-permission-settings';

const NOT_SAVED = 'Не удалось сохранить настройки. Попробуйте ещё раз.';

/**
 * The keys are fields of the preferences, so one entry gives a row its title, its value and the
 * change it makes.
 */
const switches = {
  incomingCalls: 'Звук входящих звонков',
  incomingMessages: 'Звук сообщений',
  system: 'Системные звуки',
  vibration: 'Вибрация',
};

/** What this device lets people hear. */
export function SoundPreferences() {
  // Kept outside the component, so a page opened again after loading shows the preferences at
  // once.
  const isLoaded = useSyncExternalStore(watchAlertPreferences, alertsLoaded);
  const [hasFailed, setFailed] = useState(false);
  // Clearing the failure first brings the spinner back during another try. Success needs no
  // handling here, as `isLoaded` changes through the subscription.
  const load = () => {
    setFailed(false);
    loadAlertPreferences().catch(() => setFailed(true));
  };
  // Tries once at mounting; after a failure it is up to the button.
  useEffect(load, []);
  if (isLoaded) return <LoadedPreferences />;
  if (!hasFailed) return <ActivityIndicator accessibilityLabel={t('Подождите…')} color={colors.blue} />;
  return (
    <Button secondary onPress={load}>
      {t('Повторить')}
    </Button>
  );
}

/**
 * A component of its own so that its hooks first run when the preferences are loaded.
 */
function LoadedPreferences() {
  const preferences = useSyncExternalStore(watchAlertPreferences, alertPreferences);
  const isCalling = useCallBusy();
  const [notice, say] = useNotice();
  const { run } = useTask();
  const { save, listen } = useSamples(isCalling);
  // Goes through the same `save` as the tone lists, so turning the sounds off also ends a sample.
  const change = (changes: Partial<AlertPreferences>) =>
    void run(
      () => save(changes),
      say,
      () => NOT_SAVED,
    );
  // Locked during a call and while all sounds are off. Every button made here has its own place
  // for a failure.
  const listenButton = (text: string, isMessage: boolean) => (
    <ListenButton
      text={text}
      disabled={!preferences.sound || isCalling}
      onPress={sayHere => void listen(isMessage, sayHere)}
    />
  );
  return (
    <>
      <FailureNotice notice={notice} />
      <View style={g.card}>
        <SwitchRow
          isHeading
          title={t('Звуки приложения')}
          isOn={preferences.sound}
          onChange={sound => change({ sound })}
        />
        <SectionText style={g.small}>
          {t(
            'Выключает все сигналы и эффекты, включая контакты с персонально включённым звуком. Голос собеседника и вручную включённые записи остаются слышны.',
          )}
        </SectionText>
        {(Object.keys(switches) as (keyof typeof switches)[]).map(name => (
          <SwitchRow
            key={name}
            title={t(switches[name])}
            isOn={preferences[name]}
            disabled={!preferences.sound && name !== 'vibration'}
            onChange={isOn => change({ [name]: isOn })}
          />
        ))}
      </View>
      <Choices
        title={t('Мелодия звонка')}
        failure={NOT_SAVED}
        options={tones<RingtoneId>({ ...ringtoneNames, ...selectedNativeRingtones }, id =>
          isToneOf(softRingtones, id) ? t('{0} с', [softRingtones[id].seconds]) : undefined,
        )}
        chosen={preferences.ringtone}
        save={ringtone => save({ ringtone })}
      >
        {listenButton(t('Прослушать звонок'), false)}
      </Choices>
      <Choices
        title={t('Мелодия сообщений')}
        failure={NOT_SAVED}
        options={tones<MessageToneId>(messageToneNames, id => (id === 'drop' ? t('По умолчанию') : undefined))}
        chosen={preferences.message}
        save={message => save({ message })}
      >
        {listenButton(t('Прослушать сообщение'), true)}
      </Choices>
      <MediaPermissionSettings />
    </>
  );
}

/**
 * The list keeps the order of the keys in `names`. Names are translated here, while `noteOf` has
 * to give a note that is translated already.
 */
function tones<Id extends string>(
  names: Readonly<Record<Id, string>>,
  noteOf: (id: Id) => string | undefined,
): Choice<Id>[] {
  return (Object.keys(names) as Id[]).map(id => ({ id, name: t(names[id]), note: noteOf(id) }));
}

type ListenButtonProps = {
  /** Translated. */
  text: string;
  disabled: boolean;
  /** Gets what says why nothing is heard. */
  onPress: (say: (text: string) => void) => void;
};

/**
 * Hands its own `say` to `onPress`, so the reason for silence appears under the button that was
 * pressed and not at the top of the page.
 */
function ListenButton({ text, disabled, onPress }: ListenButtonProps) {
  const [notice, say] = useNotice();
  return (
    <>
      <Button compact secondary icon="play" disabled={disabled} onPress={() => onPress(say)}>
        {text}
      </Button>
      <FailureNotice notice={notice} />
    </>
  );
}

/** Saves preferences, and plays what was chosen. A sample ends when something else is chosen, with a call and with the page. */
function useSamples(isCalling: boolean) {
  // The newest save still under way, or undefined when there is none.
  const saving = useRef<Promise<void>>(undefined);
  // Counts requests to play or to stop. A sample whose number is no longer the newest has been
  // overtaken.
  const wishes = useRef(0);
  const stop = () => {
    // Both steps are needed: the count turns back a `listen` that is still waiting, and
    // `stopPreview` deals with a sample already begun.
    wishes.current++;
    stopPreview();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: `stop` always does the same
  useEffect(() => {
    // The cleanup runs when `isCalling` changes in either direction and when the page goes, so the
    // end of a call stops samples as well.
    if (isCalling) stop();
    return stop;
  }, [isCalling]);
  return {
    async save(changes: Partial<AlertPreferences>) {
      // Another tone or sounds turned off end the sample; turning them on, or changing vibration,
      // lets it play on.
      if (changes.ringtone || changes.message || changes.sound === false) stop();
      const own = saveAlertPreferences(changes);
      saving.current = own;
      try {
        await own;
      } finally {
        // An older save must not clear a newer one. If A ends while B is still being stored,
        // `saving` holds B and stays, and `listen` goes on waiting for it. A failure still reaches
        // whoever called `save`.
        if (saving.current === own) saving.current = undefined;
      }
    },
    async listen(isMessage: boolean, say: (text: string) => void) {
      const own = ++wishes.current;
      // Takes away the reason left by an earlier try.
      say('');
      try {
        // `previewRingtone` is told the kind of sound but not which tone, so a choice just made
        // has to be stored before it is called.
        await saving.current;
      } catch {
        // What was chosen last isn't stored, and is told already.
        return;
      }
      // During the wait another button may have been pressed, a call may have begun or the page
      // may have closed.
      if (own !== wishes.current) return;
      // The failure of an overtaken sample is kept quiet, since a newer request may already own
      // the notice.
      await previewRingtone(isMessage).catch(failure => own === wishes.current && say(failure.message));
    },
  };
}

type SwitchRowProps = {
  title: string;
  isHeading?: boolean;
  isOn: boolean;
  disabled?: boolean;
  onChange: (isOn: boolean) => void;
};

/**
 * The visible title is hidden from screen readers because the switch carries the same words as its
 * label, and they would be read twice. `state` passes on `isOn` and `onChange`.
 */
function SwitchRow({ title, isHeading = false, disabled = false, ...state }: SwitchRowProps) {
  return (
    <View style={g.row}>
      <SectionText aria-hidden style={[isHeading ? g.heading : g.body, g.flex]}>
        {title}
      </SectionText>
      <ThemedSwitch label={title} disabled={disabled} {...state} />
    </View>
  );
}
