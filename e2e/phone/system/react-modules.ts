import { setImmediate, setTimeout } from 'node:timers';
import { SCREEN } from './layout';
import type { ReactInstance } from './react-instance';
import type { ShadowTree } from './shadow-tree';
import type { Dialog, Surroundings } from './surroundings';

type Call = (...values: never[]) => unknown;
export type Modules = Record<string, Record<string, unknown>>;
type Button = 'buttonPositive' | 'buttonNegative' | 'buttonNeutral';
const FLAGS_THAT_ARE_ON = new Set([
  'defaultTextToOverflowHidden',
  'enableBridgelessArchitecture',
  'enableFabricRenderer',
  'enableFontScaleChangesUpdatingLayout',
  'useFabricInterop',
  'useNativeViewConfigsInBridgelessMode',
  'useTurboModules',
]);
const SIZE = { ...SCREEN, scale: 2.625, densityDpi: 420 };
const listening = { addListener() {}, removeListeners() {} };

/** React Native's own modules, apart from those that speak to the network. */
export function reactModules(
  instance: ReactInstance,
  tree: ShadowTree,
  around: Surroundings,
  fontScale: number,
): Modules {
  const pixels = { ...SIZE, width: SIZE.width * SIZE.scale, height: SIZE.height * SIZE.scale, fontScale };
  const soon = <Value>(value: Value) => new Promise<Value>(resolve => setImmediate(resolve, value));
  const answer = (permission: string) => (around.permissions.get(permission) ? 'granted' : 'denied');
  /** The system's question covers the app, unless the answer is known. */
  const ask = (permissions: string[]) =>
    permissions.every(each => around.permissions.get(each)) ? soon(null) : around.away(() => null);
  const binding = () =>
    (globalThis as unknown as { nativeFabricUIManager: Record<string, Call> }).nativeFabricUIManager;
  return {
    PlatformConstants: {
      getConstants: () => ({
        isTesting: false,
        reactNativeVersion: { major: 0, minor: 85, patch: 3, prerelease: null },
        Version: 35,
        Release: '15',
        Serial: 'unknown',
        Fingerprint: 'phone',
        Model: 'Phone',
        uiMode: 'normal',
        Brand: 'Phone',
        Manufacturer: 'Phone',
      }),
      getAndroidID: () => '0123456789abcdef',
    },
    DeviceInfo: {
      getConstants: () => ({
        Dimensions: { windowPhysicalPixels: pixels, screenPhysicalPixels: pixels },
        isEdgeToEdge: true,
      }),
    },
    SourceCode: { getConstants: () => ({ scriptURL: 'assets://index.android.bundle' }) },
    AppState: {
      ...listening,
      getConstants: () => ({ initialAppState: around.state }),
      getCurrentAppState: (tell: (state: object) => void) => instance.turn(() => tell({ app_state: around.state })),
    },
    Appearance: { ...listening, getColorScheme: () => 'light', setColorScheme() {} },
    KeyboardObserver: listening,
    StatusBarManager: {
      getConstants: () => ({ HEIGHT: 24, DEFAULT_BACKGROUND_COLOR: 0 }),
      setColor() {},
      setTranslucent() {},
      setStyle: (style: string) => {
        around.hasLightBar = style === 'light-content';
      },
      setHidden() {},
    },
    I18nManager: {
      getConstants: () => ({ isRTL: false, doLeftAndRightSwapInRTL: true, localeIdentifier: 'ru_RU' }),
      allowRTL() {},
      forceRTL() {},
      swapLeftAndRightInRTL() {},
    },
    AccessibilityInfo: {
      ...listening,
      isReduceMotionEnabled: (tell: (on: boolean) => void) => instance.turn(() => tell(false)),
      isTouchExplorationEnabled: (tell: (on: boolean) => void) => instance.turn(() => tell(false)),
      isAccessibilityServiceEnabled: (tell: (on: boolean) => void) => instance.turn(() => tell(false)),
      setAccessibilityFocus() {},
      announceForAccessibility() {},
    },
    SoundManager: { playTouchSound() {} },
    Vibration: { getConstants: () => ({}), vibrate() {}, vibrateByPattern() {}, cancel() {} },
    DeviceEventManager: { ...listening, invokeDefaultBackPressHandler() {} },
    ModalManager: listening,
    HeadlessJsTaskSupport: {
      notifyTaskFinished: (id: number) => instance.endWork(id),
      notifyTaskRetry: async () => false,
    },
    ExceptionsManager: {
      reportException: ({ message, isFatal }: { message: string; isFatal: boolean }) => {
        instance.guard(() => {
          throw new Error(`${isFatal ? 'fatal' : 'soft'}: ${message}`);
        });
      },
      reportFatalException() {},
      reportSoftException() {},
      dismissRedbox() {},
    },
    DialogManagerAndroid: {
      getConstants: () => ({
        buttonClicked: 'buttonClicked',
        dismissed: 'dismissed',
        buttonPositive: -1,
        buttonNegative: -2,
        buttonNeutral: -3,
      }),
      showAlert(
        texts: { title?: string; message?: string } & { [button in Button]?: string },
        _fail: (error: string) => void,
        act: (action: string, button?: number) => void,
      ) {
        const buttons = { buttonPositive: -1, buttonNegative: -2, buttonNeutral: -3 };
        const dialog: Dialog = {
          title: texts.title,
          message: texts.message,
          press(text) {
            const [, number] = Object.entries(buttons).find(([name]) => texts[name as Button] === text) ?? [];
            if (!number) throw new Error(`The dialog has no button "${text}".`);
            around.dialogs.splice(around.dialogs.indexOf(dialog), 1);
            instance.turn(() => act('buttonClicked', number));
          },
        };
        around.dialogs.push(dialog);
      },
    },
    IntentAndroid: {
      getInitialURL: () => soon(around.link),
      canOpenURL: () => soon(true),
      openURL: (url: string) => {
        around.opened.push(url);
        return soon(true);
      },
      openSettings: () => soon(true),
      sendIntent: () => soon(null),
    },
    PermissionsAndroid: {
      checkPermission: (permission: string) => soon(around.permissions.get(permission) === true),
      requestPermission: (permission: string) => ask([permission]).then(() => answer(permission)),
      shouldShowRequestPermissionRationale: () => soon(false),
      requestMultiplePermissions: (all: string[]) =>
        ask(all).then(() => Object.fromEntries(all.map(each => [each, answer(each)]))),
    },
    ShareModule: {
      getConstants: () => ({}),
      share: ({ message = '' }: { message?: string }) => {
        around.shared.push(message);
        return around.away(() => ({ action: 'sharedAction' }));
      },
    },
    ImageLoader: {
      getConstants: () => ({}),
      abortRequest() {},
      getSize: () => soon({ width: 1, height: 1 }),
      getSizeWithHeaders: () => soon({ width: 1, height: 1 }),
      prefetchImage: () => soon(true),
      queryCache: () => soon({}),
    },
    NativeMicrotasksCxx: {
      queueMicrotask: (run: () => void) => void Promise.resolve().then(() => instance.guard(run)),
    },
    NativeIdleCallbacksCxx: {
      requestIdleCallback: (run: (deadline: object) => void) => {
        const handle = { isOver: false };
        setTimeout(() => {
          if (!handle.isOver) instance.guard(() => run({ didTimeout: false, timeRemaining: () => 10 }));
        }, 1);
        return handle;
      },
      cancelIdleCallback: (handle: { isOver: boolean }) => {
        handle.isOver = true;
      },
    },
    NativePerformanceCxx: {
      now: () => performance.now(),
      timeOrigin: () => 0,
      reportMark() {},
      reportMeasure() {},
      getMarkTime: () => null,
      clearMarks() {},
      clearMeasures() {},
      getEntries: () => [],
      getEntriesByName: () => [],
      getEntriesByType: () => [],
      getEventCounts: () => [],
      getSimpleMemoryInfo: () => ({}),
      getReactNativeStartupTiming: () => ({}),
      getSupportedPerformanceEntryTypes: () => [],
    },
    // All as React Native delivers them.
    NativeReactNativeFeatureFlagsCxx: new Proxy({}, { get: (_, name) => () => FLAGS_THAT_ARE_ON.has(String(name)) }),
    NativeDOMCxx: domModule(tree, binding),
    NativeAnimatedModule: animatedModule(instance),
    BlobModule: {
      getConstants: () => ({ BLOB_URI_SCHEME: 'content', BLOB_URI_HOST: 'app.rivu.android.blobs' }),
      addNetworkingHandler() {},
      addWebSocketHandler() {},
      removeWebSocketHandler() {},
      sendOverSocket() {},
      createFromParts() {},
      release() {},
    },
    RNCSafeAreaContext: {
      getConstants: () => ({
        initialWindowMetrics: {
          insets: { top: 24, right: 0, bottom: 16, left: 0 },
          frame: { x: 0, y: 0, ...SCREEN },
        },
      }),
    },
    RNSVGSvgViewModule: { toDataURL() {} },
    RNSVGRenderableModule: {},
  };
}

function domModule(tree: ShadowTree, binding: () => Record<string, Call>) {
  type Node = Parameters<ShadowTree['frameOf']>[0];
  const through =
    (name: string) =>
    (...values: never[]) =>
      binding()[name]!(...values);
  return {
    getParentNode: (node: Node) => node.family.parent?.family.handle ?? null,
    getChildNodes: (node: Node) => (tree.nodeOf(node.tag)?.children ?? []).map(child => child.family.handle),
    isConnected: (node: Node) => tree.nodeOf(node.tag) !== undefined,
    getTextContent: (node: Node) => (tree.nodeOf(node.tag) ?? node).text(),
    getTagName: (node: Node) => `RN:${node.name}`,
    getBorderWidth: () => [0, 0, 0, 0],
    getInnerSize: (node: Node) => [tree.frameOf(node).width, tree.frameOf(node).height],
    getScrollPosition: (node: Node) => [node.family.scrolled.x, node.family.scrolled.y],
    getOffset: (node: Node) => [null, node.family.frame?.y ?? 0, node.family.frame?.x ?? 0],
    getBoundingClientRect: through('getBoundingClientRect'),
    compareDocumentPosition: through('compareDocumentPosition'),
    measure: through('measure'),
    measureInWindow: through('measureInWindow'),
    measureLayout: through('measureLayout'),
    setNativeProps: through('setNativeProps'),
    linkRootNode: () => null,
  };
}

type Motion = { type: string; frames?: number[]; toValue?: number; iterations?: number };
type Ended = (result: { finished: boolean; value: number }) => void;

/** Animations of the native side: each value stands at its end when its time is over. */
function animatedModule(instance: ReactInstance) {
  const values = new Map<number, number>();
  const watched = new Set<number>();
  const running = new Map<number, { node: number; end: Ended }>();
  const set = (node: number, value: number) => {
    values.set(node, value);
    if (watched.has(node)) instance.emit('onAnimatedValueUpdate', { tag: node, value });
  };
  const finish = (id: number, finished: boolean) => {
    const animation = running.get(id);
    if (!animation) return;
    running.delete(id);
    const value = values.get(animation.node) ?? 0;
    instance.turn(() => animation.end({ finished, value }));
  };
  const nothing = () => {};
  return {
    ...listening,
    startOperationBatch: nothing,
    finishOperationBatch: nothing,
    createAnimatedNode: (tag: number, { value }: { value?: number }) =>
      void (value !== undefined && values.set(tag, value)),
    updateAnimatedNodeConfig: nothing,
    getValue: (tag: number, tell: (value: number) => void) => instance.turn(() => tell(values.get(tag) ?? 0)),
    startListeningToAnimatedNodeValue: (tag: number) => void watched.add(tag),
    stopListeningToAnimatedNodeValue: (tag: number) => void watched.delete(tag),
    connectAnimatedNodes: nothing,
    disconnectAnimatedNodes: nothing,
    startAnimatingNode(id: number, node: number, { frames = [], toValue = 0, iterations = 1 }: Motion, end: Ended) {
      running.set(id, { node, end });
      if (iterations < 0) return;
      setTimeout(
        () => {
          if (!running.has(id)) return;
          set(node, toValue);
          finish(id, true);
        },
        (frames.length * iterations * 1000) / 60,
      );
    },
    stopAnimation: (id: number) => finish(id, false),
    setAnimatedNodeValue: set,
    setAnimatedNodeOffset: nothing,
    flattenAnimatedNodeOffset: nothing,
    extractAnimatedNodeOffset: nothing,
    connectAnimatedNodeToView: nothing,
    disconnectAnimatedNodeFromView: nothing,
    restoreDefaultValues: nothing,
    dropAnimatedNode: (tag: number) => void values.delete(tag),
    addAnimatedEventToView: nothing,
    removeAnimatedEventFromView: nothing,
  };
}
