import { readFileSync, statfsSync } from 'node:fs';
import { cpus, freemem, totalmem } from 'node:os';

/** How busy the machine is. What it can't tell, or not yet, is null. */
export type HostLoad = {
  readonly cpuPercent: number | null;
  readonly memoryPercent: number;
  readonly diskPercent: number;
  /** Bytes a second. */
  readonly rxRate: number | null;
  readonly txRate: number | null;
};

/** Measures the machine: each call tells how it was since the last one. */
export function createHostMeter(folder: string): () => HostLoad {
  let last = readCounters();
  return () => {
    const next = readCounters();
    const { time, idle, total, rx, tx } = last;
    last = next;
    const seconds = (next.time - time) / 1000;
    const rate = (now: number | null, before: number | null) =>
      now === null || before === null || now < before || seconds <= 0 ? null : Math.round((now - before) / seconds);
    const { blocks, bavail } = statfsSync(folder);
    return {
      cpuPercent: next.total > total ? percent(1 - (next.idle - idle) / (next.total - total)) : null,
      memoryPercent: percent(1 - freemem() / totalmem()),
      diskPercent: percent(1 - bavail / blocks),
      rxRate: rate(next.rx, rx),
      txRate: rate(next.tx, tx),
    };
  };
}

/** Of the disk on which a folder lies. */
export function freeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

const percent = (part: number): number => Math.round(part * 1000) / 10;

function readCounters() {
  const times = cpus().map(cpu => cpu.times);
  const idle = times.reduce((sum, time) => sum + time.idle, 0);
  const total = times.reduce((sum, { user, nice, sys, idle, irq }) => sum + user + nice + sys + idle + irq, 0);
  return { time: performance.now(), idle, total, ...networkBytes() };
}

/** All that has come and gone since the machine runs, without what it says to itself. Only Linux tells. */
function networkBytes(): { rx: number | null; tx: number | null } {
  try {
    const lines = readFileSync('/proc/net/dev', 'utf8').split('\n').slice(2);
    let [rx, tx] = [0, 0];
    for (const line of lines) {
      const [name = '', counters = ''] = line.split(':');
      if (name.trim() === 'lo' || counters === '') continue;
      const numbers = counters.trim().split(/\s+/).map(Number);
      rx += numbers[0]!;
      tx += numbers[8]!;
    }
    return { rx, tx };
  } catch {
    return { rx: null, tx: null };
  }
}
