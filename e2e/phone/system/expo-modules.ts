import { createHash, randomFillSync, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { setImmediate, setTimeout } from 'node:timers';
import { pathToFileURL } from 'node:url';
import Jimp from 'jimp-compact';
import { defineView, NativeFailure, nativeModule, SharedObject, threaded } from './expo-core';
import { PictureRef } from './expo-pictures';

/** Texts that outlive the app, in one file. */
function storedTexts(path: string) {
  const read = (): Record<string, string> => (fs.existsSync(path) ? JSON.parse(fs.readFileSync(path, 'utf8')) : {});
  const change = (edit: (texts: Record<string, string>) => void) => {
    const texts = read();
    edit(texts);
    fs.writeFileSync(`${path}.new`, JSON.stringify(texts));
    fs.renameSync(`${path}.new`, path);
  };
  return { read, change };
}

export function secretsModule(folder: string) {
  const { read, change } = storedTexts(join(folder, 'SecureStore.json'));
  const keyOf = (key: string, { keychainService = 'key_v1' }: { keychainService?: string }) =>
    `${keychainService}-${key}`;
  return nativeModule('ExpoSecureStore', {
    now: { canUseBiometricAuthentication: () => false },
    later: {
      getValueWithKeyAsync: (key: string, options: object) => read()[keyOf(key, options)] ?? null,
      setValueWithKeyAsync: (value: string, key: string, options: object) =>
        change(texts => {
          texts[keyOf(key, options)] = value;
        }),
      deleteValueWithKeyAsync: (key: string, options: object) =>
        change(texts => {
          delete texts[keyOf(key, options)];
        }),
    },
  });
}

const viewOf = ({ buffer, byteOffset, byteLength }: ArrayBufferView) => new Uint8Array(buffer, byteOffset, byteLength);
const algorithmOf = (name: string) => name.replace('-', '').toLowerCase();

export function cryptoModule() {
  const digestString = (algorithm: string, text: string, { encoding }: { encoding: 'hex' | 'base64' }) =>
    createHash(algorithmOf(algorithm)).update(text).digest(encoding);
  return nativeModule('ExpoCrypto', {
    now: {
      digestString,
      getRandomValues: (target: ArrayBufferView) => void randomFillSync(viewOf(target)),
      digest: (algorithm: string, target: ArrayBufferView, data: ArrayBufferView) =>
        viewOf(target).set(createHash(algorithmOf(algorithm)).update(viewOf(data)).digest()),
      randomUUID,
    },
    later: { digestStringAsync: digestString },
  });
}

/** Files that come with the app lie in its package, by the name that the build gives them. */
export function assetModule(folder: string, packaged: string) {
  return nativeModule('ExpoAsset', {
    later: {
      async downloadAsync(uri: string, hash: string | null, type: string) {
        if (uri.startsWith('file:')) return uri;
        const content = join(packaged, 'assets', hash ?? '');
        if (!hash || !fs.existsSync(content))
          throw new NativeFailure('ERR_UNEXPECTED', `Unable to download asset from url: ${uri}`);
        const target = join(folder, 'cache', `ExponentAsset-${hash}.${type}`);
        fs.copyFileSync(content, target);
        return pathToFileURL(target).href;
      },
    },
  });
}

export function smallModules(language: string, may: (permission: string) => boolean) {
  const nothing = () => null;
  return {
    ExpoLocalization: nativeModule('ExpoLocalization', {
      now: {
        getLocales: () => [
          {
            languageTag: language,
            languageCode: language.slice(0, 2),
            regionCode: language.slice(3) || null,
            textDirection: 'ltr',
            decimalSeparator: ',',
            digitGroupingSeparator: ' ',
            measurementSystem: 'metric',
          },
        ],
        getCalendars: () => [
          { calendar: 'gregory', uses24hourClock: true, firstWeekday: 2, timeZone: 'Europe/Berlin' },
        ],
      },
    }),
    ExponentConstants: nativeModule('ExponentConstants', {
      executionEnvironment: 'bare',
      sessionId: randomUUID(),
      statusBarHeight: 24,
      deviceName: 'Phone',
      manifest: JSON.stringify({ name: 'Rivu', slug: 'rivu', version: '1.0.0', scheme: 'rivu' }),
    }),
    ExpoApplication: nativeModule('ExpoApplication', {
      applicationName: 'Rivu',
      applicationId: 'app.rivu.android',
      nativeApplicationVersion: '1.0.0',
      nativeBuildVersion: '1',
    }),
    ExpoKeepAwake: nativeModule('ExpoKeepAwake', { later: { activate: nothing, deactivate: nothing } }),
    ExpoHaptics: nativeModule('ExpoHaptics', {
      later: {
        notificationAsync: nothing,
        selectionAsync: nothing,
        impactAsync: nothing,
        performHapticsAsync: nothing,
      },
    }),
    ExpoNetwork: nativeModule('ExpoNetwork', {
      later: { getNetworkStateAsync: () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }) },
    }),
    ExpoLocalAuthentication: nativeModule('ExpoLocalAuthentication', {
      later: {
        getEnrolledLevelAsync: () => (may('unlock') ? 3 : 0),
        authenticateAsync: () => (may('unlock') ? { success: true } : { success: false, error: 'not_enrolled' }),
      },
    }),
  };
}

const GREY = 0x808080ff;

/** `expo-video`: every film lasts a second, and is grey. */
export function videoModule() {
  for (const view of ['SurfaceVideoView', 'TextureVideoView']) {
    defineView(
      `ExpoVideo_${view}`,
      ['player', 'contentFit', 'nativeControls', 'fullscreenOptions'],
      ['onFirstFrameRender'],
    );
  }
  class VideoThumbnail extends PictureRef {}
  class VideoPlayer extends SharedObject {
    status = 'loading';
    playing = false;
    muted = false;
    currentTime = 0;
    duration = 0;
    timeUpdateEventInterval = 0;
    constructor() {
      super();
      setImmediate(() => {
        this.status = 'readyToPlay';
        this.duration = 1;
        this.emit('sourceLoad', { duration: 1 });
        this.emit('statusChange', { status: 'readyToPlay' });
      });
    }
    play() {
      this.playing = true;
      setImmediate(() => this.emit('playingChange', { isPlaying: true }));
      setTimeout(() => {
        if (!this.playing) return;
        this.playing = false;
        this.currentTime = 1;
        this.emit('playToEnd');
        this.emit('playingChange', { isPlaying: false });
      }, 1000);
    }
    pause() {
      this.playing = false;
      this.emit('playingChange', { isPlaying: false });
    }
    replace() {}
    replaceAsync = threaded('VideoPlayer.replaceAsync', async () => {});
    generateThumbnailsAsync = threaded('VideoPlayer.generateThumbnailsAsync', async (times: number[]) =>
      times.map(() => new VideoThumbnail(new Jimp(160, 90, GREY))),
    );
  }
  return nativeModule('ExpoVideo', { VideoPlayer, VideoThumbnail, ViewPrototypes: {} });
}
