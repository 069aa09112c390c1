import { setImmediate } from 'node:timers';

type Listener = (...values: unknown[]) => void;

const listenersOf = new WeakMap<object, Map<string, Set<Listener>>>();

/** Base of all that Expo's native side puts into JavaScript. */
export class EventEmitter {
  constructor(other?: unknown) {
    // biome-ignore lint/correctness/noConstructorReturn: an emitter for an emitter is that emitter
    if (other instanceof EventEmitter) return other as this;
  }

  addListener(event: string, listener: Listener) {
    const events = listenersOf.get(this) ?? new Map<string, Set<Listener>>();
    listenersOf.set(this, events);
    const listeners = events.get(event) ?? new Set();
    events.set(event, listeners);
    listeners.add(listener);
    if (listeners.size === 1) (this as { startObserving?: Listener }).startObserving?.(event);
    return { remove: () => this.removeListener(event, listener) };
  }

  removeListener(event: string, listener: Listener): void {
    const listeners = listenersOf.get(this)?.get(event);
    if (listeners?.delete(listener) && !listeners.size) {
      (this as { stopObserving?: Listener }).stopObserving?.(event);
    }
  }

  removeAllListeners(event: string): void {
    for (const listener of [...(listenersOf.get(this)?.get(event) ?? [])]) this.removeListener(event, listener);
  }

  emit(event: string, ...values: unknown[]): void {
    for (const listener of [...(listenersOf.get(this)?.get(event) ?? [])]) {
      try {
        listener.apply(this, values);
      } catch (error) {
        reportError(error);
      }
    }
  }

  listenerCount(event: string): number {
    return listenersOf.get(this)?.get(event)?.size ?? 0;
  }

  removeSubscription(subscription: { remove(): void }): void {
    subscription.remove();
  }
}

export class NativeModule extends EventEmitter {}

let lastObject = 0;

/** Something that lives on the native side, too, until `release`. */
export class SharedObject extends EventEmitter {
  readonly __expo_shared_object_id__ = ++lastObject;

  release(): void {}
}

export class SharedRef extends SharedObject {
  readonly nativeRefType = 'unknown';
}

let reportError: (error: unknown) => void = () => {};

/** A failure of native code, as JavaScript gets it. */
export class NativeFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

function failureOf(name: string, error: unknown): Error {
  const { message, code = 'ERR_UNEXPECTED' } = error as { message: string; code?: string };
  const failure = new Error(`Call to function '${name}' has been rejected.\n→ Caused by: ${message}`);
  return Object.assign(failure, { code });
}

/** A function that native code runs at once. */
export function direct<Values extends unknown[], Result>(name: string, run: (...values: Values) => Result) {
  return function (this: unknown, ...values: Values): Result {
    try {
      return run.apply(this, values);
    } catch (error) {
      throw failureOf(name, error);
    }
  };
}

/** A function that native code runs on a thread of its own: its result comes in a later turn. */
export function threaded<Values extends unknown[], Result>(name: string, run: (...values: Values) => Result) {
  return function (this: unknown, ...values: Values): Promise<Awaited<Result>> {
    return new Promise((resolve, reject) => {
      setImmediate(async () => {
        try {
          const result = await run.apply(this, values);
          setImmediate(() => resolve(result));
        } catch (error) {
          setImmediate(() => reject(failureOf(name, error)));
        }
      });
    });
  };
}

type Functions = Record<string, (...values: never[]) => unknown>;

/** A module with its functions, which `now` runs at once and `later` on another thread. */
export function nativeModule(
  name: string,
  { now = {}, later = {}, ...members }: { now?: Functions; later?: Functions; [member: string]: unknown },
): NativeModule {
  const module = Object.assign(new NativeModule(), { __expo_module_name__: name });
  for (const [key, run] of Object.entries(now)) Object.assign(module, { [key]: direct(`${name}.${key}`, run) });
  for (const [key, run] of Object.entries(later)) Object.assign(module, { [key]: threaded(`${name}.${key}`, run) });
  Object.defineProperties(module, Object.getOwnPropertyDescriptors(members));
  return module;
}

/** `fail` hears of errors in listeners, which stop nobody else. */
export function installExpo(modules: Record<string, NativeModule>, fail: (error: unknown) => void): void {
  reportError = fail;
  Object.defineProperty(globalThis, 'expo', {
    value: {
      EventEmitter,
      NativeModule,
      SharedObject,
      SharedRef,
      modules,
      getViewConfig: (module: string, view?: string) => viewConfigs[view ? `${module}_${view}` : module] ?? null,
      uuidv4: () => crypto.randomUUID(),
      reloadAppAsync: async () => {},
      expoModulesCoreVersion: { version: '56.0.0', major: 56, minor: 0, patch: 0 },
    },
  });
}

/** What each view of a module takes besides the properties of all views. */
const viewConfigs: Record<string, { validAttributes: Record<string, true>; directEventTypes: object }> = {};

export function defineView(name: string, attributes: readonly string[], events: readonly string[]): void {
  viewConfigs[name] = {
    validAttributes: Object.fromEntries([...attributes, ...events].map(key => [key, true])),
    directEventTypes: Object.fromEntries(
      events.map(event => [`top${event[2]!.toUpperCase()}${event.slice(3)}`, { registrationName: event }]),
    ),
  };
}
