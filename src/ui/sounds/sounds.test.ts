/*
 * Runs the app's sound modules against in-memory platform modules and a native module whose calls
 * are recorded in `service`. Each test gets a fresh set of modules from `startApp`, acts through
 * their functions, lets fake time pass and compares what was recorded. Previews are different:
 * they show up as entries of `audioPlayers`, not in `service`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AlertPreferences } from './alert-preferences';

/** The phone's service as a test sees it: what it was asked to do, and how it answers. */
const service = {
  played: [] as string[],
  rings: [] as unknown[][],
  takesMessages: false,
  inFront: true as boolean | undefined,
};

/**
 * Cuts everything up to the last slash and any query, so "a/b/drop.mp3?v=2" becomes "drop.mp3" and
 * an empty address stays empty.
 */
const file = (address: string) => address.replace(/^.*\/|\?.*$/g, '');

/**
 * Stored preferences and the native module are put in place before the sound modules are imported,
 * so that whatever these do on import finds them. All imports follow the reset; one made earlier
 * would give a test another instance than the app uses.
 */
async function startApp(stored: Partial<AlertPreferences> = {}, readingTime = 0) {
  vi.resetModules();
  (await import('@/core/i18n/language')).applyLanguage('ru');
  const { keyValueStore } = await import('@/platform/key-value-store.memory');
  if (readingTime) {
    const read = keyValueStore.getItem;
    // Puts off each read by `readingTime` milliseconds, which leaves a gap in which the app must
    // act without knowing the preferences.
    keyValueStore.getItem = key => new Promise(done => setTimeout(() => done(read(key)), readingTime));
  }
  const { provideNativeModule } = await import('@/native/find-module.memory');
  keyValueStore.entries.set('roda.alert-preferences.v1', JSON.stringify({ defaultsVersion: 3, ...stored }));
  provideNativeModule('RuzeZivuvorIzovera', {
    notificationStatus: async () => ({ appForeground: service.inFront }),
    ring: async (kind: string, ringtone: string, ...rest: unknown[]) => {
      service.rings.push([kind, file(ringtone), ...rest]);
    },
    stopRinging: async () => void service.rings.push(['stop']),
    // `push` gives the new length, so this records the file and answers true.
    playAlert: async (address: string) => service.played.push(file(address)) > 0,
    playSentAlert: async (address: string) => service.played.push(file(address)) > 0,
    playMessageAlert: async (address: string) => {
      // The suffix tells a message that the phone took over from one played by `playAlert`.
      if (service.takesMessages) service.played.push(`${file(address)} taken over`);
      return service.takesMessages;
    },
    stopAlert: async () => {},
  });
  const { vibrations } = await import('@/platform/vibration.memory');
  const { appState } = await import('@/platform/app-state.memory');
  const { audioDevice, audioPlayers } = await import('@/platform/audio-player.memory');
  return {
    ...(await import('./ringing')),
    ...(await import('./alerts')),
    ...(await import('./tone-preview')),
    ...(await import('./alert-gate')),
    ...(await import('./alert-preferences')),
    vibrations,
    appState,
    audioDevice,
    audioPlayers,
  };
}

/**
 * Ten milliseconds outlast the slowest read used here, 5, and stay far below the 2500 of the busy
 * tone.
 */
const settle = () => vi.advanceTimersByTimeAsync(10);

beforeEach(() => {
  vi.useFakeTimers();
  // New arrays each time, but the same `service` object.
  Object.assign(service, { played: [], rings: [], takesMessages: false, inFront: true });
});
afterEach(() => {
  vi.useRealTimers();
});

// The second `ring` changes nothing and so adds no entry. With the sound off the ringtone is empty
// and the third value false, while the fourth stays true; a contact answering false turns off
// both. Two calls with an empty kind give a single stop.
test('a call rings silently until the preferences are read, and anew with each change that matters', async () => {
  const app = await startApp({ ringtone: 'classic' }, 5);
  let contact: boolean | undefined;
  app.ring('incoming', () => contact);
  await settle();
  app.ring('incoming', () => contact);
  await settle();
  expect(service.rings).toEqual([
    ['incoming', '', false, false, 'receiver'],
    ['incoming', 'classic.mp3', true, true, 'receiver'],
  ]);
  service.rings.length = 0;

  await app.saveAlertPreferences({ sound: false });
  await settle();
  await app.saveAlertPreferences({ sound: true, ringtone: 'R34' });
  await settle();
  contact = false;
  app.ring('incoming', () => contact);
  await settle();
  app.ring('');
  app.ring('');
  await settle();
  expect(service.rings).toEqual([
    ['incoming', '', false, true, 'receiver'],
    ['incoming', 'R34.wav', true, true, 'receiver'],
    ['incoming', '', false, false, 'receiver'],
    ['stop'],
  ]);
});

// One entry after 2499 ms and a second at 2500 place the end exactly. The second tone lasts only
// until the preferences are saved.
test('the busy tone ends by itself, or with a change of the preferences', async () => {
  const app = await startApp();
  await settle();
  app.ring('busy', undefined, 'speaker');
  await vi.advanceTimersByTimeAsync(2499);
  expect(service.rings).toEqual([['busy', '', true, false, 'speaker']]);
  await vi.advanceTimersByTimeAsync(1);
  expect(service.rings).toHaveLength(2);
  app.ring('busy');
  await settle();
  await app.saveAlertPreferences({ system: true });
  expect(service.rings.slice(2)).toEqual([['busy', '', true, false, 'receiver'], ['stop']]);
});

test('a ringtone that the phone refuses gives way to its own', async () => {
  const app = await startApp();
  await settle();
  const { androidRuntime } = await import('@/native/android-runtime');
  // The first call fails before it reaches `service.rings`, so the one entry expected is the
  // second attempt, with an empty ringtone.
  vi.spyOn(androidRuntime(), 'ring').mockRejectedValueOnce(new Error('no such file'));
  app.ring('incoming');
  await settle();
  expect(service.rings).toEqual([['incoming', '', true, true, 'receiver']]);
});

type App = Awaited<ReturnType<typeof startApp>>;
type Case = [
  name: string,
  stored: Partial<AlertPreferences>,
  act: (app: App) => unknown,
  played: string[],
  vibrates: boolean,
];

// Sound and vibration are checked apart: with all sound off a message still vibrates, while our
// own message only sounds. A contact answering true overrides `incomingCalls: false`, but not
// `sound: false`.
test.each<Case>([
  ['a message', {}, app => app.messageSound(), ['drop.mp3'], true],
  ['a message of ours', {}, app => app.messageSound('sent'), ['sent-knock.wav'], false],
  ['a missed call', {}, app => app.messageSound('missed'), ['missed.wav'], true],
  ['a message with all sound off', { sound: false }, app => app.messageSound('message', () => true), [], true],
  ['a message of a silenced contact', {}, app => app.messageSound('message', () => false), [], false],
  [
    'a call of a contact that may always be heard',
    { incomingCalls: false },
    app => app.messageSound('missed', () => true),
    ['missed.wav'],
    true,
  ],
  ['a button', {}, app => app.buttonSound(), [], false],
  ['a button that clicks', { system: true }, app => app.buttonSound(), ['button.wav'], false],
  ['a letter sent', { outgoingMessages: false }, app => app.envelopeActionSound('send'), [], false],
  [
    'a letter opened',
    { outgoingMessages: false },
    app => app.envelopeActionSound('open'),
    ['envelope-open.wav'],
    false,
  ],
  [
    'a message while a call rings',
    {},
    app => {
      app.ring('outgoing');
      app.messageSound();
    },
    [],
    false,
  ],
  [
    'a message while the user records',
    {},
    app => {
      // The function returned here would lift the block; it isn't called, so the block holds while
      // the message comes.
      app.suppressNativeAlerts();
      app.messageSound();
    },
    [],
    false,
  ],
  [
    'a message while its tone is changed',
    {},
    app => {
      // Not awaited, so that the new tone is saved while the sound is still on its way. The sound
      // is dropped, the vibration is not.
      app.messageSound();
      return app.saveAlertPreferences({ message: 'bell' });
    },
    [],
    true,
  ],
])('%s', async (_, stored, act, played, vibrates) => {
  const app = await startApp(stored);
  await settle();
  await act(app);
  await settle();
  expect(service.played).toEqual(played);
  expect(app.vibrations).toEqual(vibrates ? [80] : []);
});

test('out of sight only messages sound, and only when the phone takes them over', async () => {
  const app = await startApp({ system: true });
  await settle();
  app.appState.change('background');
  // The app's own state and the phone's answer are separate sources, so both are set.
  service.inFront = false;
  // Six attempts in two rounds, of which just the last one, a message with `takesMessages` true,
  // is heard.
  const everything = [() => app.messageSound('missed'), app.buttonSound, () => app.messageSound()];
  for (const takesMessages of [false, true]) {
    service.takesMessages = takesMessages;
    for (const sound of everything) {
      sound();
      await settle();
    }
  }
  expect(service.played).toEqual(['drop.mp3 taken over']);
  expect(app.vibrations).toEqual([]);
});

test('a preview plays until something more important begins', async () => {
  const app = await startApp({ ringtone: 'soft-light' });
  const playing = () => app.audioPlayers.map(player => file(player.address));
  const interruptions = [
    () => app.ring('incoming'),
    () => app.suppressNativeAlerts()(),
    () => app.appState.change('background'),
    () => app.saveAlertPreferences({ sound: false }),
  ];
  for (const interrupt of interruptions) {
    await app.previewRingtone();
    expect(playing()).toEqual(['soft-light.mp3']);
    await interrupt();
    expect(playing()).toEqual([]);
    // This and the next line undo the interruption, or the next preview wouldn't be allowed to
    // start.
    app.stopRinging();
    app.appState.change('active');
  }
  // The last interruption left the sound off, so the test signal resolves without creating a
  // player.
  await app.testSound();
  expect(playing()).toEqual([]);
});

test('a newer preview replaces the one before, and a finished one leaves nothing behind', async () => {
  const app = await startApp();
  // Both begin before either has its preferences, so the first finds itself outdated and resolves
  // without playing.
  await Promise.all([app.testSound(), app.previewRingtone(true)]);
  expect(app.audioPlayers.map(player => [file(player.address), player.isPlaying])).toEqual([['drop.mp3', true]]);
  app.audioPlayers[0]!.report({ hasEnded: true });
  expect(app.audioPlayers).toEqual([]);
});

test.each<[string, (app: App) => void]>([
  ['is refused', app => Object.assign(app.audioDevice, { plays: false })],
  ['never loads', app => Object.assign(app.audioDevice, { loads: false })],
])('a preview that %s says what to do', async (_, spoil) => {
  const app = await startApp();
  spoil(app);
  // Attached before time moves on, so that the rejection has a handler when it comes.
  const failure = expect(app.testSound()).rejects.toThrow(/^Не удалось включить звук\. Нажмите/);
  // The full loading time limit; a refused preview fails sooner.
  await vi.advanceTimersByTimeAsync(10_000);
  await failure;
  expect(app.audioPlayers).toEqual([]);
});
