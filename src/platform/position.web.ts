import type { DevicePosition, Position } from './position';
import { PositionFailure } from './position-failure';

// Without an age of 0 a browser may repeat an old fix for ever.
const FRESH = { enableHighAccuracy: true, maximumAge: 0 };

/** Marks that this browser has told a place. Safari says "prompt" also then: before 26 always, and since after each reload. */
const TOLD = 'rivu.position-told';

function positionOf({ coords, timestamp }: GeolocationPosition): Position {
  localStorage.setItem(TOLD, '1');
  const { latitude, longitude, accuracy } = coords;
  return { latitude, longitude, accuracy, updatedAt: Math.round(timestamp) };
}

const browserAnswer = () => navigator.permissions.query({ name: 'geolocation' });

async function failureOf({ code }: { code: number }): Promise<PositionFailure> {
  if (code !== GeolocationPositionError.PERMISSION_DENIED) return new PositionFailure('unavailable');
  localStorage.removeItem(TOLD);
  // The page may know, but the system doesn't tell the browser.
  return new PositionFailure((await browserAnswer()).state === 'granted' ? 'switched-off' : 'refused');
}

/** A browser often knows no place for a moment, and tells the next one by itself. */
const PASSING_MS = 3000;

/**
 * What a running watch was told last. It hears of every change, so the device is still there. Chromium leaves any other
 * question unanswered meanwhile, until the device moves.
 */
let watched: Position | undefined;

export const devicePosition: DevicePosition = {
  async permission() {
    if (!navigator.geolocation) return 'denied';
    const { state } = await browserAnswer();
    return state === 'prompt' && localStorage.getItem(TOLD) ? 'granted' : state;
  },
  async ask() {
    if (!navigator.geolocation) return false;
    const answer = await browserAnswer();
    if (answer.state !== 'prompt') return answer.state === 'granted';
    // A browser asks only when it is to tell the position, and that can take long after the answer.
    return new Promise(resolve => {
      answer.onchange = () => resolve(answer.state === 'granted');
      navigator.geolocation.getCurrentPosition(
        () => resolve(true),
        ({ code }) => resolve(code !== GeolocationPositionError.PERMISSION_DENIED),
      );
    });
  },
  read: () =>
    new Promise((resolve, reject) => {
      if (watched) return resolve({ ...watched, updatedAt: Date.now() });
      navigator.geolocation.getCurrentPosition(
        position => resolve(positionOf(position)),
        error => void failureOf(error).then(reject),
        FRESH,
      );
    }),
  watch(_pace, onPosition, onFailure) {
    let hasEnded = false;
    let last: Position | undefined;
    const forget = () => {
      if (watched === last) watched = undefined;
    };
    let failing: ReturnType<typeof setTimeout> | undefined;
    const watch = navigator.geolocation.watchPosition(
      position => {
        clearTimeout(failing);
        last = watched = positionOf(position);
        onPosition(last);
      },
      async error => {
        forget();
        const failure = await failureOf(error);
        if (hasEnded) return;
        clearTimeout(failing);
        failing = setTimeout(onFailure, failure.reason === 'unavailable' ? PASSING_MS : 0, failure);
      },
      FRESH,
    );
    return () => {
      hasEnded = true;
      clearTimeout(failing);
      forget();
      navigator.geolocation.clearWatch(watch);
    };
  },
};
