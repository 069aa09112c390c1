import { sharedTime } from '@/basics/shared-time';
import type { GeoPoint } from '@/model/messages/live-location';
import { appState } from '@/platform/app-state';
import { devicePosition } from '@/platform/position';
import { PositionFailure } from '@/platform/position-failure';

const LONGEST_FIX_MS = 20_000;
const NEW_MS = 5000;
const PACE = { periodMs: 15_000, distance: 10 };

const MESSAGES = {
  cancelled: 'Определение геопозиции отменено.',
  timeout: 'Определение геопозиции заняло слишком много времени.',
  unavailable: 'Не удалось определить геопозицию. Попробуйте ещё раз.',
};

/** A refused permission is no such failure but a plain error: only the device's settings help then. */
export class GeolocationError extends Error {
  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
    this.name = 'GeolocationError';
  }
}

/**
 * Others hold the time of a fix against theirs. It is by this device's clock, or, from satellites, the right one: nobody says
 * which, but a fix is new.
 */
function forOthers(point: GeoPoint): GeoPoint {
  const age = (time: number) => Math.abs(sharedTime() - time);
  const byDevice = sharedTime(point.updatedAt);
  const isRight = age(byDevice) > NEW_MS && age(point.updatedAt) < age(byDevice);
  return { ...point, updatedAt: isRight ? point.updatedAt : byDevice };
}

const refused = () => new Error('Разрешите доступ к геопозиции в настройках устройства.');

/** Never asks the user. */
export const permissionState = () => devicePosition.permission();

/** Asks for the permission where that is still possible, then waits for one fresh fix, 20 seconds at most. */
export async function requestCurrentPosition({ signal }: { signal?: AbortSignal } = {}): Promise<GeoPoint> {
  const stopIfAborted = () => {
    if (signal?.aborted) throw new GeolocationError('cancelled');
  };
  stopIfAborted();
  const isGranted = await devicePosition.ask();
  if (!isGranted) throw refused();
  stopIfAborted();
  return new Promise((resolve, reject) => {
    const fail = (error: Error) => {
      end();
      reject(error);
    };
    const cancel = () => fail(new GeolocationError('cancelled'));
    const timer = setTimeout(() => fail(new GeolocationError('timeout')), LONGEST_FIX_MS);
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    };
    signal?.addEventListener('abort', cancel);
    devicePosition.read().then(
      point => {
        end();
        resolve(forOthers(point));
      },
      error => {
        // It can be taken back between the question and the fix.
        const isRefused = error instanceof PositionFailure && error.reason === 'refused';
        fail(isRefused ? refused() : new GeolocationError('unavailable'));
      },
    );
  });
}

/** Gives back the function that ends the watch: nothing is reported afterwards. */
export function watchPosition(
  onPoint: (point: GeoPoint) => void,
  onError: (error: GeolocationError) => void,
): () => void {
  return devicePosition.watch(
    PACE,
    point => onPoint(forOthers(point)),
    () => onError(new GeolocationError('unavailable')),
  );
}

/** The user may have changed the permission in the settings whenever they come back. */
export function watchPermissionChanges(changed: () => void): () => void {
  return appState.watch(state => {
    if (state === 'active') changed();
  });
}
