import type { PeerStatistics } from '@/platform/peer-connection';
import { entriesOf, measured, mediaKind } from './statistics';

/** Counts the bytes that a call has sent, over all its streams. */
export class MediaTraffic {
  private readonly counted = new Map<string, number>();
  private readonly sent = { audio: 0, video: 0 };

  read(report: PeerStatistics): { audio: number; video: number } {
    for (const entry of entriesOf(report)) {
      const kind = mediaKind(entry);
      const bytes = measured(entry.bytesSent);
      if (entry.type !== 'outbound-rtp' || (kind !== 'audio' && kind !== 'video') || bytes === undefined) continue;
      const key = `${kind}:${entry.id}`;
      const before = this.counted.get(key) ?? 0;
      // A counter that is smaller has begun anew.
      this.sent[kind] += bytes < before ? bytes : bytes - before;
      this.counted.set(key, bytes);
    }
    return { ...this.sent };
  }
}
