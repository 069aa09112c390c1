import { clearTimeout, setImmediate, setInterval, setTimeout } from 'node:timers';

type Callback = (...values: unknown[]) => unknown;
type Task = { run: ((isLate: boolean) => unknown) | null; due: number };

/** How long a task of each priority may wait, as React Native's scheduler counts. */
const PATIENCE_MS = [Number.NaN, 0, 250, 5000, 10_000, 300_000];

/** Long pauses pass in steps: while a busy machine holds up the phone, its app gives nothing up for that. */
const STEP_MS = 100;

/** Views whose packages describe them in native code alone. */
const OLD_VIEWS = {
  RTCVideoView: {
    NativeProps: { mirror: 'boolean', objectFit: 'String', streamURL: 'String', zOrder: 'number' },
    directEventTypes: { topDimensionsChange: { registrationName: 'onDimensionsChange' } },
  },
};

/** What React Native's own C++ puts around a bundle: timers, the scheduler, and the ways into JavaScript and out of it. */
export class ReactInstance {
  private readonly callables = new Map<string, (() => object) | object>();
  private readonly tasks: Task[] = [];
  private isDraining = false;
  /** Out of sight the phone's timers stand still, unless it works on a task of its own. */
  private isPaused = false;
  private readonly work = new Set<number>();
  private readonly overdue: (() => void)[] = [];
  private lastWork = 0;
  /** From one picture on the screen to the next. */
  frameMs = 16;

  /** `fail` hears of every error that nobody in JavaScript has caught. */
  constructor(
    private readonly fail: (error: unknown, isFatal: boolean) => void,
    /** Levels: 0 and 1 tell something, 2 warns, 3 is an error. */
    private readonly log: (text: string, level: number) => void,
  ) {}

  install(): void {
    const define = (name: string, value: unknown) =>
      Object.defineProperty(globalThis, name, { value, configurable: true, writable: true, enumerable: true });
    for (const [name, value] of Object.entries(this.globals())) define(name, value);
    Object.assign(globalThis, this.timers());
  }

  /** One turn of the JavaScript thread. */
  turn(run: () => unknown): void {
    setImmediate(() => this.guard(run));
  }

  /** Calls a module that JavaScript has registered, as the native side does. */
  call(module: string, method: string, ...values: unknown[]): void {
    this.turn(() => {
      let found = this.callables.get(module);
      if (typeof found === 'function') {
        found = (found as () => object)();
        this.callables.set(module, found);
      }
      if (!found) throw new Error(`Module has not been registered as callable: ${module}`);
      (found as Record<string, Callback>)[method]!(...values);
    });
  }

  setPaused(isPaused: boolean): void {
    this.isPaused = isPaused;
    this.catchUp();
  }

  /** Begins a task without a screen. It goes on until `endWork`, which the app calls when it has ended by itself. */
  startWork(name: string, data: object): number {
    const id = ++this.lastWork;
    this.work.add(id);
    this.catchUp();
    this.call('AppRegistry', 'startHeadlessTask', id, name, data);
    return id;
  }

  endWork(id: number): void {
    this.work.delete(id);
  }

  private get hasTimers(): boolean {
    return !this.isPaused || this.work.size > 0;
  }

  private catchUp(): void {
    if (this.hasTimers) for (const run of this.overdue.splice(0)) this.turn(run);
  }

  emit(event: string, value?: unknown): void {
    this.call('RCTDeviceEventEmitter', 'emit', event, value);
  }

  guard(run: () => unknown): void {
    try {
      run();
    } catch (error) {
      this.fail(error, true);
    }
  }

  private globals(): Record<string, unknown> {
    const started = performance.now();
    return {
      RN$Bridgeless: true,
      RN$useAlwaysAvailableJSErrorHandling: false,
      RN$isRuntimeReady: () => true,
      RN$hasHandledFatalException: () => false,
      RN$notifyOfFatalException: () => {},
      RN$inExceptionHandler: () => false,
      RN$handleException: (error: unknown, isFatal: boolean) => {
        this.fail(error, isFatal);
        return true;
      },
      RN$registerExceptionListener: () => {},
      RN$registerCallableModule: (name: string, factory: () => object) => this.callables.set(name, factory),
      RN$LegacyInterop_UIManager_getConstants: () => ({ ViewManagerNames: Object.keys(OLD_VIEWS), ...OLD_VIEWS }),
      RN$LegacyInterop_UIManager_getConstantsForViewManager: (name: keyof typeof OLD_VIEWS) => OLD_VIEWS[name] ?? null,
      RN$LegacyInterop_UIManager_getDefaultEventTypes: () => ({ bubblingEventTypes: {}, directEventTypes: {} }),
      nativePerformanceNow: () => performance.now() - started,
      nativeRuntimeScheduler: this.scheduler(),
      nativeLoggingHook: this.log,
    };
  }

  private timers() {
    const timers = new Map<number, NodeJS.Timeout>();
    let last = 0;
    const delayOf = (delay: unknown) => Math.max(0, Number(delay) || 0);
    const ring = (id: number, run: () => void) => {
      if (this.hasTimers) this.guard(run);
      else this.overdue.push(() => timers.has(id) && run());
    };
    const later = (run: Callback, delay: unknown, values: unknown[]) => {
      if (typeof run !== 'function') return 0;
      const id = ++last;
      const once = () => {
        timers.delete(id);
        run(...values);
      };
      const wait = (left: number) => {
        const step = Math.min(left, STEP_MS);
        timers.set(
          id,
          setTimeout(() => (left > step ? wait(left - step) : ring(id, once)), step),
        );
      };
      wait(delayOf(delay));
      return id;
    };
    const clear = (id: number) => {
      clearTimeout(timers.get(id));
      timers.delete(id);
    };
    return {
      setTimeout: (run: Callback, delay?: unknown, ...values: unknown[]) => later(run, delay, values),
      clearTimeout: clear,
      setInterval: (run: Callback, delay?: unknown, ...values: unknown[]) => {
        if (typeof run !== 'function') return 0;
        const id = ++last;
        // However often it came due while timers stood still, it rings once when they go on.
        let isOverdue = false;
        const tick = () => {
          isOverdue = false;
          run(...values);
        };
        timers.set(
          id,
          setInterval(() => {
            if (!isOverdue) ring(id, tick);
            isOverdue = !this.hasTimers;
          }, delayOf(delay)),
        );
        return id;
      },
      clearInterval: clear,
      // The phone calls it at once, too; a frame's length keeps endless animations from filling the thread.
      requestAnimationFrame: (run: Callback) => later(() => run(performance.now()), this.frameMs, []),
      cancelAnimationFrame: clear,
    };
  }

  private scheduler() {
    return {
      unstable_ImmediatePriority: 1,
      unstable_UserBlockingPriority: 2,
      unstable_NormalPriority: 3,
      unstable_LowPriority: 4,
      unstable_IdlePriority: 5,
      unstable_now: () => performance.now(),
      unstable_getCurrentPriorityLevel: () => 3,
      unstable_shouldYield: () => false,
      unstable_requestPaint: () => {},
      unstable_scheduleCallback: (priority: number, run: (isLate: boolean) => unknown) => {
        const task: Task = { run, due: performance.now() + (PATIENCE_MS[priority] ?? 5000) };
        this.tasks.push(task);
        this.drainSoon();
        return task;
      },
      unstable_cancelCallback: (task: Task) => {
        task.run = null;
      },
    };
  }

  private drainSoon(): void {
    if (this.isDraining) return;
    this.isDraining = true;
    setImmediate(() => {
      this.isDraining = false;
      this.tasks.sort((one, other) => one.due - other.due);
      const task = this.tasks.shift();
      if (!task) return;
      if (this.tasks.length) this.drainSoon();
      const { run } = task;
      if (!run) return;
      this.guard(() => {
        const more = run(task.due <= performance.now());
        if (typeof more !== 'function') return;
        this.tasks.push({ ...task, run: more as Task['run'] });
        this.drainSoon();
      });
    });
  }
}
