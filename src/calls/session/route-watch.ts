import { createSingleFlight } from '@/basics/single-flight';
import { t } from '@/core/i18n/language';
import type { PeerStatistics } from '@/platform/peer-connection';
import type { CallConnection, CallRouting } from '../devices/peer-configuration';
import { MediaTraffic } from '../quality/traffic';
import type { CallState } from '../state/call-state';
import { callPath } from './call-path';

const INSPECTION_EVERY = 2000;
const TRAFFIC_EVERY = 10_000;

type Options = {
  connection: CallConnection;
  routing(): CallRouting;
  isClosed(): boolean;
  route(route: NonNullable<CallState['route']>): void;
  status(text: string): void;
  traffic(sent: { audio: number; video: number }): void;
  /** The two are connected, by whichever way. */
  connected(): void;
  /** Sound and picture don't take the way that they must. */
  forbidden(): void;
  trace(label: string): void;
};

/** Finds out which way sound and picture take, and how much has been sent. */
export class RouteWatch {
  private readonly readings = createSingleFlight<PeerStatistics>();
  private readonly inspections = createSingleFlight<void>();
  private readonly sent = new MediaTraffic();
  private readonly timers: ReturnType<typeof setInterval>[];
  private reported: CallState['route'];

  constructor(private readonly options: Options) {
    this.timers = [
      setInterval(() => void this.inspect(), INSPECTION_EVERY),
      setInterval(() => void this.reportTraffic(), TRAFFIC_EVERY),
    ];
  }

  close(): void {
    for (const timer of this.timers) clearInterval(timer);
  }

  /** Whoever asks while the connection is being read gets the same reading. */
  readonly readStats = async (): Promise<PeerStatistics> => {
    const { connection, isClosed } = this.options;
    if (isClosed()) throw new Error('Разговор уже завершён.');
    return this.readings('', () => connection.getStats());
  };

  async inspect(): Promise<void> {
    const { connection, isClosed, trace } = this.options;
    if (isClosed()) return;
    if (connection.connectionState !== 'connected') return this.report('unknown');
    await this.inspections('', async () => {
      trace('js-rtc-route-start');
      await this.inspectOnce();
      trace('js-rtc-route-done');
    });
  }

  report(route: NonNullable<CallState['route']>): void {
    if (route === this.reported) return;
    this.reported = route;
    this.options.route(route);
  }

  private async inspectOnce(): Promise<void> {
    const { connection, routing, isClosed, status, connected, forbidden } = this.options;
    const path = await this.readStats().then(callPath, () => 'unreadable' as const);
    if (isClosed()) return;
    if (connection.connectionState !== 'connected') return this.report('unknown');
    if (path === 'unreadable' || !path) {
      this.report('unknown');
      status(
        path ? 'Соединение установлено · статистика пока недоступна' : 'Соединение установлено · маршрут уточняется',
      );
    } else {
      const { isRelayed, roundTrip } = path;
      if (routing() === 'relay' && !isRelayed) return forbidden();
      this.report(isRelayed ? 'turn' : 'direct');
      const way = t(isRelayed ? 'Через VPS' : 'Прямое соединение');
      status(roundTrip === undefined ? way : t('{0} · RTT {1} мс', [way, Math.round(roundTrip * 1000)]));
    }
    connected();
  }

  private async reportTraffic(): Promise<void> {
    try {
      const sent = this.sent.read(await this.readStats());
      if (!this.options.isClosed()) this.options.traffic(sent);
    } catch {
      // The next report counts what this one missed.
    }
  }
}
