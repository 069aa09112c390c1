const keys = new Set<string>();
let lock: Promise<WakeLockSentinel | undefined> | undefined;

export async function keepScreenAwake(key: string, on: boolean): Promise<void> {
  if (on) keys.add(key);
  else keys.delete(key);
  await update();
}

async function update(): Promise<void> {
  if (keys.size && !lock && document.visibilityState === 'visible') {
    lock = navigator.wakeLock?.request('screen').catch(() => undefined);
    const held = await lock;
    if (!held) lock = undefined;
    // The browser takes it away whenever the page is out of sight. Somebody may want it again by then.
    held?.addEventListener('release', () => {
      lock = undefined;
      void update();
    });
  }
  if (!keys.size) await (await lock)?.release();
}

if (typeof document !== 'undefined') document.addEventListener('visibilitychange', () => void update());
