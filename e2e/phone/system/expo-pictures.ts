import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import Jimp from 'jimp-compact';
import { NativeFailure, nativeModule, SharedObject, SharedRef, threaded } from './expo-core';

type Size = { width?: number | null; height?: number | null };
type Cut = { originX: number; originY: number; width: number; height: number };

const MIMES: Record<string, string> = { '.jpg': 'image/jpeg', '.png': 'image/png', '.mp4': 'video/mp4' };

/**
 * `expo-image-picker`: `choose` gives the files that the phone's owner takes, as in their own gallery. `isCrowded`: there is
 * no room for both the camera and this app, which the phone is about to end.
 */
export function pickerModule(folder: string, choose: () => Promise<string[]>, isCrowded: () => boolean) {
  /** The picker copies what was chosen to where the app can read it. */
  async function copied(source: string) {
    const target = join(folder, 'cache/ImagePicker', randomUUID() + extname(source));
    fs.mkdirSync(join(folder, 'cache/ImagePicker'), { recursive: true });
    fs.copyFileSync(source, target);
    const mimeType = MIMES[extname(source)];
    const isPicture = mimeType?.startsWith('image/');
    const { width, height } = isPicture ? (await Jimp.read(source)).bitmap : { width: 0, height: 0 };
    return {
      uri: pathToFileURL(target).href,
      fileName: basename(source),
      type: isPicture ? 'image' : 'video',
      mimeType,
      fileSize: fs.statSync(source).size,
      width,
      height,
      duration: null,
      assetId: null,
    };
  }
  const pick = async () => {
    const assets = await Promise.all((await choose()).map(copied));
    return assets.length ? { canceled: false, assets } : { canceled: true, assets: null };
  };
  /** The camera writes into a file of the app, which the picker copies and deletes. */
  async function shoot() {
    const target = join(folder, 'cache/ImagePicker', `${randomUUID()}.jpeg`);
    fs.mkdirSync(dirname(target), { recursive: true });
    fs.writeFileSync(target, '');
    const [photo] = await choose();
    if (photo) fs.copyFileSync(photo, target);
    if (isCrowded()) await new Promise(() => {});
    const taken = photo ? { canceled: false, assets: [await copied(target)] } : { canceled: true, assets: null };
    fs.rmSync(target);
    return taken;
  }
  return nativeModule('ExponentImagePicker', {
    later: { launchImageLibraryAsync: pick, launchCameraAsync: shoot, getPendingResultAsync: () => null },
  });
}

/** `expo-document-picker`: what is chosen stays where it is, behind an address of the system's picker. */
export function documentPickerModule(folder: string, choose: () => Promise<string[]>, offered: Map<string, string>) {
  return nativeModule('ExpoDocumentPicker', {
    later: {
      async getDocumentAsync({ copyToCacheDirectory = true }: { copyToCacheDirectory?: boolean }) {
        const assets = (await choose()).map(source => {
          let uri = `content://com.android.providers.media.documents/document/image%3A${offered.size + 1}`;
          if (copyToCacheDirectory) {
            const target = join(folder, 'cache/DocumentPicker', randomUUID() + extname(source));
            fs.mkdirSync(dirname(target), { recursive: true });
            fs.copyFileSync(source, target);
            uri = pathToFileURL(target).href;
          } else offered.set(uri, source);
          const { size, mtimeMs } = fs.statSync(source);
          return { uri, name: basename(source), mimeType: MIMES[extname(source)], size, lastModified: mtimeMs };
        });
        return assets.length ? { canceled: false, assets } : { canceled: true, assets: null };
      },
    },
  });
}

/** A picture that another module has in memory. */
export class PictureRef extends SharedRef {
  constructor(readonly picture: Jimp) {
    super();
  }
}

/** Only what a WebP begins with: the app asks for one to learn whether a picture can be seen through. */
function headOfWebP(picture: Jimp): Uint8Array {
  const isSeenThrough = picture.bitmap.data.some((value, at) => at % 4 === 3 && value < 255);
  const head = Buffer.alloc(30);
  head.write('RIFF');
  head.writeUInt32LE(head.length - 8, 4);
  head.write(isSeenThrough ? 'WEBPVP8X' : 'WEBPVP8 ', 8);
  if (isSeenThrough) head[20] = 0x10;
  return head;
}

/** `expo-image-manipulator`. */
export function manipulatorModule(folder: string, offered: ReadonlyMap<string, string>) {
  class Image extends SharedRef {
    constructor(private readonly picture: Jimp) {
      super();
    }
    get width() {
      return this.picture.bitmap.width;
    }
    get height() {
      return this.picture.bitmap.height;
    }
    saveAsync = threaded('Image.saveAsync', async (options?: { format?: string; compress?: number }) => {
      const { format = 'jpeg', compress = 1 } = options ?? {};
      const target = join(folder, 'cache/ImageManipulator', `${randomUUID()}.${format === 'jpeg' ? 'jpg' : format}`);
      if (format === 'webp') {
        fs.mkdirSync(dirname(target), { recursive: true });
        fs.writeFileSync(target, headOfWebP(this.picture));
      } else await this.picture.quality(Math.trunc(compress * 100)).writeAsync(target);
      return { uri: pathToFileURL(target).href, width: this.width, height: this.height, base64: null };
    });
  }

  class Context extends SharedObject {
    private readonly steps: ((picture: Jimp) => Jimp)[] = [];
    constructor(private readonly source: string | PictureRef) {
      super();
    }
    resize({ width, height }: Size) {
      this.steps.push(picture => picture.resize(width ?? Jimp.AUTO, height ?? Jimp.AUTO));
      return this;
    }
    crop({ originX, originY, width, height }: Cut) {
      this.steps.push(picture => picture.crop(originX, originY, width, height));
      return this;
    }
    rotate(degrees: number) {
      this.steps.push(picture => picture.rotate(-degrees));
      return this;
    }
    reset() {
      this.steps.length = 0;
      return this;
    }
    renderAsync = threaded('Context.renderAsync', async () => {
      const { source } = this;
      const picture =
        source instanceof PictureRef
          ? source.picture.clone()
          : await Jimp.read(offered.get(source) ?? fileURLToPath(source)).catch((error: Error) => {
              throw new NativeFailure(
                'ERR_IMAGE_LOADING_FAILED',
                `Could not load the image\n→ Caused by: ${error.message}`,
              );
            });
      return new Image(this.steps.reduce((changed, step) => step(changed), picture));
    });
  }
  return nativeModule('ExpoImageManipulator', {
    Context,
    Image,
    now: { manipulate: (source: string | PictureRef) => new Context(source) },
  });
}
