// Runs in a thread of its own: below, what a phone has under JavaScript; above it, the app's real Android bundle.
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { runInThisContext } from 'node:vm';
import { parentPort, workerData } from 'node:worker_threads';
import { datePickers } from './date-pickers';
import { becomePhoneEngine } from './engine';
import { aesModule } from './expo-aes';
import { audioModule } from './expo-audio';
import { cameraModule } from './expo-camera';
import { installExpo } from './expo-core';
import { fetchModule } from './expo-fetch';
import { fileModule } from './expo-files';
import { locationModule } from './expo-location';
import { assetModule, cryptoModule, secretsModule, smallModules, videoModule } from './expo-modules';
import { noticeModules, sharingModule } from './expo-notices';
import { documentPickerModule, manipulatorModule, pickerModule } from './expo-pictures';
import { sqliteModule } from './expo-sqlite';
import { taskModules } from './expo-tasks';
import { Hand } from './hand';
import { Internet } from './internet';
import { nitroModule } from './nitro';
import { type OwnerActions, ownerActions } from './owner';
import { packagedPictures, pictureOf } from './picture';
import { ReactInstance } from './react-instance';
import { type Modules, reactModules } from './react-modules';
import { ShadowTree } from './shadow-tree';
import { createSurroundings } from './surroundings';
import { Texts } from './texts';
import { webSocketModule } from './web-sockets';
import { webrtcModule } from './webrtc';

export type PhoneData = {
  bundle: string;
  packaged: string;
  /** The script that carries the sound of a call. */
  callLine: string;
  /** What the app stores. */
  folder: string;
  sqliteBinding: string;
  /** Where the phone's fonts lie. */
  fonts: string;
  addresses: Record<string, string>;
  language: string;
  /** How much larger than usual the owner has set all texts. */
  fontScale: number;
  /** In points. */
  screen: { width: number; height: number };
  /** The phone starts the app for work of its own, and shows nothing. */
  isHidden: boolean;
  /** What opens the app: a link, or a file of text that another app shares. */
  link: string | undefined;
  file: string | undefined;
};

const {
  bundle,
  packaged,
  callLine,
  folder,
  sqliteBinding,
  fonts,
  addresses,
  language,
  fontScale,
  isHidden,
  link,
  file,
} = workerData as PhoneData;
const port = parentPort!;
const tell = (kind: string, text: string) => port.postMessage({ kind, text });
const textOf = (error: unknown) => (error instanceof Error ? (error.stack ?? error.message) : String(error));

const instance = new ReactInstance(
  (error, isFatal) => tell(isFatal ? 'crash' : 'error', textOf(error)),
  (text, level) => tell(['log', 'log', 'warn', 'console'][level] ?? 'log', text),
);
const around = createSurroundings(instance, isHidden);
const tree = new ShadowTree(instance, new Texts(fonts, fontScale));
const hand = new Hand(tree);
const internet = new Internet(addresses);

const calls = webrtcModule(callLine, (event, value) => instance.emit(event, value));
const modules: Modules = {
  ...reactModules(instance, tree, around, fontScale),
  ...datePickers(around),
  WebSocketModule: webSocketModule(internet, (event, value) => instance.emit(event, value)),
  WebRTCModule: calls.module,
  NitroModules: nitroModule,
};
const { run: runTask, ...tasks } = taskModules(folder, instance);
const notices = noticeModules(around);
const may = (permission: string) => around.permissions.get(permission) === true;
const location = locationModule(around);
/** Files of other apps, by the addresses under which they offer them. */
const offered = new Map<string, string>();
/** Another app hands over a file of text: the app is told so by a link. */
function offer(text: string): string {
  const uri = `content://com.example.files/${encodeURIComponent(basename(text))}`;
  offered.set(uri, text);
  around.received.push({ value: uri, shareType: 'text', mimeType: 'text/plain' });
  return 'rivu://expo-sharing';
}
around.link = file ? offer(file) : (link ?? null);
const choose = () => around.away(() => around.gallery.splice(0));
const expo = {
  FileSystem: fileModule(folder, offered, choose),
  ExpoSQLite: sqliteModule(folder, sqliteBinding),
  ExpoSecureStore: secretsModule(folder),
  ExpoCrypto: cryptoModule(),
  ExpoCryptoAES: aesModule(),
  ExpoAsset: assetModule(folder, packaged),
  ExpoFetchModule: fetchModule(internet),
  ...tasks,
  ...notices.modules,
  ExpoSharing: sharingModule(around),
  ExponentImagePicker: pickerModule(folder, choose, () => around.isCrowded),
  ExpoDocumentPicker: documentPickerModule(folder, choose, offered),
  ExpoImageManipulator: manipulatorModule(folder, offered),
  ...smallModules(language, may),
  ExpoAudio: audioModule(folder, () => may('android.permission.RECORD_AUDIO'), around),
  ExpoLocation: location.module,
  ExpoCamera: cameraModule(folder),
  ExpoVideo: videoModule(),
};

const missing = new Set<string>();
const lookUp = (kind: string, known: object) =>
  new Proxy(known, {
    get(_, name) {
      if (name === '__esModule') return false;
      const found = (known as Record<string | symbol, unknown>)[name];
      if (!found && typeof name === 'string' && !missing.has(name)) {
        missing.add(name);
        tell('missing', `${kind} ${name}`);
      }
      return found ?? null;
    },
  });

process.on('unhandledRejection', error => tell('rejection', textOf(error)));
becomePhoneEngine();
instance.install();
installExpo(lookUp('Expo module', expo) as typeof expo, error => tell('error', textOf(error)));
Object.assign(globalThis, { nativeModuleProxy: lookUp('module', modules) });
tree.install();

let isShown = false;
function showApp(): void {
  if (isShown) return;
  isShown = true;
  instance.turn(() => {
    const { RN$AppRegistry: registry } = globalThis as unknown as {
      RN$AppRegistry: { runApplication(name: string, parameters: object, mode: number): void };
    };
    registry.runApplication('main', { rootTag: 1, initialProps: {}, fabric: true }, 1);
  });
}

const script = readFileSync(bundle, 'utf8');
const pictures = packagedPictures(script, packaged);
const picture = () => pictureOf(tree, { fonts, pictures, hasLightBar: around.hasLightBar });
const owner = ownerActions({
  instance,
  tree,
  hand,
  around,
  internet,
  notices,
  calls,
  location,
  offer,
  picture,
  runTask,
  showApp,
});
const ready = tree.prepare().then(() => {
  instance.guard(() => runInThisContext(script, { filename: bundle }));
  if (isHidden) instance.setPaused(true);
  else showApp();
});

export type Order = { id: number; action: keyof OwnerActions; values: unknown[] };
port.on('message', async ({ id, action, values }: Order) => {
  await ready;
  try {
    const answer = await (owner[action] as (...values: unknown[]) => unknown)(...values);
    port.postMessage({ id, answer });
  } catch (error) {
    port.postMessage({ id, failure: textOf(error) });
  }
});
