const keys = new Set<string>();
let lock: Promise<WakeLockSentinel | undefined> | undefined;

export async function keepScreenAwake(key: string, on: boolean): Promise<void> {
  if (on) keys.add(key);
  else keys.delete(key);
  await update();
}

async function update(): Promise<void> {
  if (keys.size && !lock && document.visibilityState === 'visible') {
    const asked = navigator.wakeLock?.request('screen').catch(() => undefined);
    lock = asked;
    const held = await asked;
    // The browser takes it away whenever the page is out of sight.
    held?.addEventListener('release', () => {
      if (lock === asked) lock = undefined;
    });
    if (!held) lock = undefined;
  }
  if (!keys.size) await (await lock)?.release();
}

if (typeof document !== 'undefined') document.addEventListener('visibilitychange', () => void update());
