/*
 * Sends the device's position to the chats it is shared with. The owner calls `reconcile`, which
 * starts or stops the watch, asks for permission and publishes the status; each point from the
 * watch calls it again, and `flush` then offers the latest point to the chats. `send` decides for
 * each chat by time, age and distance. `stop` replaces `run`, by which late answers, points and
 * errors are known as outdated. No timer is started here, so a pause ends only with another call
 * of `reconcile`.
 */
import { hasSameMembers } from '@/basics/same-members';
import { sharedTime } from '@/basics/shared-time';
import { type GeoPoint, locationActive } from '@/model/messages/live-location';
import type { LiveLocationStatus } from './live-location-status';
import type { LiveLocationTarget } from './live-targets';

const PERMISSION_PAUSE_MS = 10_000;
const FAILURE_PAUSE_MS = 15_000;
/** No chat gets positions more often, nor nearer to each other. */
const SEND_PAUSE_MS = 15_000;
const SHORTEST_WAY = 10;
/** A position that is older, or lies so far ahead, isn't where the user is. */
const OLDEST_MS = 60_000;
const FURTHEST_AHEAD_MS = 10_000;
const EARTH_DIAMETER = 12_742_000;

type LiveLocationDependencies = {
  permission: () => Promise<'granted' | 'prompt' | 'denied'>;
  /** Gives back what ends the watch. It may fail before it has begun. */
  watch: (onPoint: (point: GeoPoint) => void, onError: (error: Error) => void) => () => void;
  changed: (status: LiveLocationStatus) => void;
  targets: () => readonly LiveLocationTarget[];
};

/** Follows the device while its position is shared, and decides which chat is to hear of a new one. */
export class LiveLocationController {
  private isClosed = false;
  private isVisible = true;
  /** Another one with every stop: what was asked for before counts no more. */
  private run = {};
  private isChecking = false;
  /**
   * Negative infinity makes any pause count as over, so the next `reconcile` without a watch asks
   * at once, unless `retryAt` holds it back.
   */
  private checkedAt = Number.NEGATIVE_INFINITY;
  private isGranted = false;
  private retryAt = 0;
  /**
   * The last try for each chat, whether it succeeded or not.
   */
  private readonly attempts = new Map<string, { at: number; point: GeoPoint }>();
  private status: LiveLocationStatus = { state: 'idle' };
  private stopWatch: (() => void) | undefined;
  private latest: GeoPoint | undefined;
  private sending: Promise<void> | undefined;

  constructor(private readonly device: LiveLocationDependencies) {}

  setVisible(isVisible: boolean): void {
    this.isVisible = isVisible;
    if (isVisible) this.checkedAt = Number.NEGATIVE_INFINITY;
    this.reconcile();
  }

  permissionChanged(): void {
    this.stop();
    this.isGranted = false;
    this.checkedAt = Number.NEGATIVE_INFINITY;
    this.retryAt = 0;
    this.reconcile();
  }

  close(): void {
    this.isClosed = true;
    this.stop();
  }

  /** To be called when anything may have changed, and every second while positions are shared. */
  reconcile(): void {
    if (this.isClosed) return;
    const targets = this.targets();
    // A Map allows deleting while its keys are walked. A chat that is shared with again later
    // starts afresh from its own location.
    for (const key of this.attempts.keys()) if (!targets.some(target => target.key === key)) this.attempts.delete(key);
    if (!targets.length || !this.isVisible) {
      this.stop();
      this.publish(targets.length ? { state: 'paused', reason: 'background' } : { state: 'idle' });
      return;
    }
    const now = sharedTime();
    // During the pause after a failure nothing is published, so the error stays visible.
    if (now < this.retryAt || this.isChecking) return;
    // Permission is asked for only without a watch, at most every 10 s. `check` calls `reconcile`
    // when it has the answer, and that call gets past this line and begins the watch.
    if (!this.stopWatch && now - this.checkedAt >= PERMISSION_PAUSE_MS) {
      void this.check();
      return;
    }
    if (!this.isGranted) {
      this.publish({ state: 'paused', reason: 'permission' });
      return;
    }
    if (!this.stopWatch) this.watch();
    // The watch may have failed at once. Its error is published by then and must not be replaced
    // with "tracking".
    if (!this.stopWatch) return;
    this.publish({ state: 'tracking' });
    void this.flush();
  }

  private targets(): readonly LiveLocationTarget[] {
    return this.device.targets().filter(({ location }) => locationActive(location));
  }

  private publish(status: LiveLocationStatus): void {
    // Lets `reconcile` run every second without telling the owner of a status it already has.
    if (hasSameMembers(this.status, status)) return;
    this.status = status;
    this.device.changed(status);
  }

  private stop(): void {
    // Replaced before the watch ends, so that whatever ending it sets off already counts as
    // outdated.
    this.run = {};
    this.stopWatch?.();
    this.stopWatch = undefined;
    this.latest = undefined;
  }

  private async check(): Promise<void> {
    const { run } = this;
    this.isChecking = true;
    const answer = await this.device.permission().catch(() => 'denied');
    this.isChecking = false;
    // An answer from before a stop is dropped, but `reconcile` still follows: calls that came
    // during the check returned early because of `isChecking`. A rejected request counts as
    // "denied".
    if (this.run === run) {
      this.checkedAt = sharedTime();
      this.isGranted = answer === 'granted';
    }
    this.reconcile();
  }

  private watch(): void {
    const { run } = this;
    const end = this.device.watch(
      point => {
        if (this.run !== run) return;
        this.latest = point;
        this.reconcile();
      },
      ({ message }) => {
        if (this.run !== run) return;
        this.stop();
        // Once the pause is over, permission is asked for anew before the next watch, as its loss
        // may be what ended this one.
        this.isGranted = false;
        this.checkedAt = Number.NEGATIVE_INFINITY;
        this.retryAt = sharedTime() + FAILURE_PAUSE_MS;
        this.publish({ state: 'error', reason: 'position', error: message });
      },
    );
    // If the error came before `watch` returned, `stop` had nothing to end yet, so the watch is
    // ended here.
    if (this.run === run) this.stopWatch = end;
    else end();
  }

  /** One pass at a time: what comes meanwhile waits for the next. */
  private flush(): Promise<void> {
    this.sending ??= this.send().finally(() => {
      this.sending = undefined;
    });
    return this.sending;
  }

  private async send(): Promise<void> {
    const { latest: point, run } = this;
    const at = sharedTime();
    if (!point || point.updatedAt < at - OLDEST_MS || point.updatedAt > at + FURTHEST_AHEAD_MS) return;
    for (const { key, location, update } of this.targets()) {
      // Earlier updates in this pass may have taken long, and sharing with this chat may have
      // ended meanwhile.
      if (!this.targets().some(target => target.key === key)) continue;
      // Before the first try, the location as shared is the point to compare with.
      const last = this.attempts.get(key) ?? { at: location.updatedAt, point: location };
      const isDue =
        at - last.at >= SEND_PAUSE_MS &&
        point.updatedAt > last.point.updatedAt &&
        locationDistance(last.point, point) >= SHORTEST_WAY;
      if (!isDue) continue;
      // Noted before the update, so a failed try also counts for the 15 s and the 10 m, and a
      // failing chat isn't called every second.
      this.attempts.set(key, { at, point });
      try {
        await update(point);
      } catch (failure) {
        const error = (failure as Error).message || 'Не удалось обновить геопозицию.';
        if (this.run === run) this.publish({ state: 'error', reason: 'network', error });
      }
      // After a stop the remaining chats don't get this point.
      if (this.run !== run) return;
    }
  }
}

/** In metres. */
export function locationDistance(
  one: Pick<GeoPoint, 'latitude' | 'longitude'>,
  other: Pick<GeoPoint, 'latitude' | 'longitude'>,
): number {
  const [from, to] = [one, other].map(({ latitude }) => (latitude * Math.PI) / 180) as [number, number];
  const across = ((other.longitude - one.longitude) * Math.PI) / 180;
  // The haversine formula. For one degree of latitude the angle below is 0.5° ≈ 0.0087266, times
  // the diameter about 111,195 m. Rounding can lift `h` just above 1 for opposite points, and
  // `Math.max` keeps the root from becoming NaN.
  const h = Math.sin((to - from) / 2) ** 2 + Math.cos(from) * Math.cos(to) * Math.sin(across / 2) ** 2;
  return EARTH_DIAMETER * Math.atan2(Math.sqrt(h), Math.sqrt(Math.max(0, 1 - h)));
}
