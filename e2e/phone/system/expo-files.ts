import fs from 'node:fs';
import { basename, dirname, extname, join, parse } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { direct, NativeFailure, nativeModule, SharedObject, threaded } from './expo-core';

type Options = {
  intermediates?: boolean;
  overwrite?: boolean;
  idempotent?: boolean;
  append?: boolean;
  encoding?: string;
};
/** What other apps offer, by the address that they gave it: where it lies on this machine. */
export type ForeignFiles = Map<string, string>;

const fail = (code: string, message: string) => new NativeFailure(code, message);
const exists = () => fail('ERR_DESTINATION_ALREADY_EXISTS', 'Destination already exists');
const plain = (bytes: Buffer) => new Uint8Array(bytes);

/** What the phone takes files for by their endings, and the endings that it gives them by what others say they are. */
const TYPES: Record<string, string> = {
  '.csv': 'text/csv',
  '.jpg': 'image/jpeg',
  '.mp4': 'video/mp4',
  '.png': 'image/png',
  '.xls': 'application/vnd.ms-excel',
  '.zip': 'application/zip',
};
const UNKNOWN = 'application/octet-stream';

/** Java holds what it reads, and texts that it writes, in a small memory of its own. */
const JAVA_ROOM = 32 * 2 ** 20;
function needRoom(bytes: number): void {
  if (bytes > JAVA_ROOM) throw fail('ERR_UNEXPECTED', `Failed to allocate a ${bytes} byte allocation`);
}

/** The folders of the app: `expo-file-system` on those of this machine. `choose` gives a folder that the phone's owner takes. */
export function fileModule(folder: string, foreign: ForeignFiles, choose = async (): Promise<string[]> => []) {
  const [documents, cache] = [join(folder, 'files'), join(folder, 'cache')];
  for (const each of [documents, cache]) fs.mkdirSync(each, { recursive: true });
  const uriOf = (path: string) => pathToFileURL(path).href;
  const isForeign = (uri: string) => uri.startsWith('content:');

  /** Only the app's own folders can be seen. */
  function pathOf(uri: string): string {
    if (!uri.startsWith('file:///')) throw fail('ERR_INVALID_ARGUMENT', `URI is not absolute: ${uri}`);
    const path = fileURLToPath(uri);
    if (!path.startsWith(folder)) {
      throw fail('ERR_INVALID_PERMISSION', "Missing 'READ' permission for accessing the file.");
    }
    return path;
  }
  const kindAt = (path: string) => fs.statSync(path, { throwIfNoEntry: false });

  class Path extends SharedObject {
    protected address: string;
    constructor(uri: string) {
      super();
      this.address = uri;
    }
    get path() {
      return pathOf(this.address);
    }
    /** Where it can be read, also when it belongs to another app. */
    get source() {
      if (!isForeign(this.address)) return this.path;
      const path = foreign.get(this.address);
      if (!path) throw fail('ERR_UNEXPECTED', `No content provider: ${this.address}`);
      return path;
    }
    get modificationTime() {
      return isForeign(this.address) ? null : Math.floor(kindAt(this.path)?.mtimeMs ?? 0);
    }
    delete() {
      if (!kindAt(this.source))
        throw fail('ERR_UNABLE_TO_DELETE', `Unable to delete file or directory: uri '${this.address}' does not exist`);
      fs.rmSync(this.source, { recursive: true });
    }
    validatePath() {}
    /** Where something that is put here comes to lie. */
    protected receive(source: Path, { overwrite = false }: Options = {}): string {
      const isFolder = this instanceof FileSystemDirectory;
      const { path } = this;
      if (isFolder && !kindAt(path))
        throw fail('ERR_DESTINATION_DOES_NOT_EXIST', 'The destination path does not exist');
      const target = isFolder ? join(path, basename(source.source)) : path;
      if (!kindAt(dirname(target))) throw fail('ERR_DESTINATION_DOES_NOT_EXIST', 'The destination path does not exist');
      if (kindAt(target)) {
        if (!overwrite) throw exists();
        fs.rmSync(target, { recursive: true });
      }
      return target;
    }
    async copy(to: Path, options?: Options) {
      const target = to.receive(this, options);
      fs.cpSync(this.source, target, { recursive: true });
    }
    async move(to: Path, options?: Options) {
      if (isForeign(this.address)) throw fail('ERR_UNABLE_TO_MOVE', 'Content provider file cannot be moved');
      const target = to.receive(this, options);
      fs.renameSync(this.path, target);
      this.address = uriOf(target);
    }
  }

  class FileSystemFile extends Path {
    get uri() {
      return this.address.replace(/\/$/, '');
    }
    get exists() {
      if (isForeign(this.address)) return foreign.has(this.address);
      try {
        return kindAt(this.path)?.isFile() ?? false;
      } catch {
        return false;
      }
    }
    get size() {
      try {
        return kindAt(this.source)?.size ?? null;
      } catch {
        return null;
      }
    }
    get type() {
      return TYPES[extname(this.uri)] ?? null;
    }
    private check() {
      if (!isForeign(this.address) && kindAt(this.path)?.isDirectory()) {
        throw fail('ERR_INVALID_TYPE_FILE', 'A folder with the same name already exists in the file location');
      }
    }
    private content(): Buffer {
      this.check();
      needRoom(this.size ?? 0);
      return fs.readFileSync(this.source);
    }
    create({ intermediates = false, overwrite = false }: Options = {}) {
      this.check();
      if (this.exists && !overwrite)
        throw fail('ERR_UNABLE_TO_CREATE', 'Unable to create file or directory: it already exists');
      if (intermediates) fs.mkdirSync(dirname(this.path), { recursive: true });
      fs.writeFileSync(this.path, '');
    }
    write(content: string | Uint8Array, { append = false, encoding }: Options = {}) {
      this.check();
      if (typeof content === 'string') needRoom(content.length);
      const bytes = typeof content === 'string' && encoding === 'base64' ? Buffer.from(content, 'base64') : content;
      fs.writeFileSync(this.source, bytes, { flag: append ? 'a' : 'w' });
    }
    async text() {
      return this.content().toString();
    }
    textSync() {
      return this.content().toString();
    }
    async base64() {
      return this.content().toString('base64');
    }
    async bytes() {
      return plain(this.content());
    }
    bytesSync() {
      return plain(this.content());
    }
    info() {
      const found = this.exists;
      return {
        exists: found,
        uri: this.uri,
        ...(found && { size: this.size, modificationTime: this.modificationTime }),
      };
    }
    open(mode = 'rw') {
      // Of other apps, only what the system's own picker gave can be read in parts.
      if (isForeign(this.address) && !this.address.includes('/document/')) {
        throw fail('ERR_ILLEGAL_STATE', `File handle is not supported for ${this.address}`);
      }
      // The library loses hold of the descriptor, which Java then closes at any moment.
      if (isForeign(this.address) && mode !== 'r') throw fail('ERR_UNABLE_TO_WRITE', 'Bad file descriptor');
      return new FileSystemFileHandle(this, mode);
    }
  }

  class FileSystemFileHandle extends SharedObject {
    private readonly number: number;
    offset: number;
    constructor(file: FileSystemFile, mode: string) {
      super();
      this.number = fs.openSync(file.source, mode === 'r' ? 'r' : fs.constants.O_RDWR | fs.constants.O_CREAT);
      if (mode === 'wt') fs.ftruncateSync(this.number);
      this.offset = mode === 'wa' ? this.size : 0;
    }
    get size() {
      return fs.fstatSync(this.number).size;
    }
    readBytes(length: number) {
      const bytes = Buffer.alloc(Math.max(0, Math.min(length, this.size - this.offset)));
      needRoom(bytes.length);
      this.offset += fs.readSync(this.number, bytes, 0, bytes.length, this.offset);
      return plain(bytes);
    }
    writeBytes(bytes: Uint8Array) {
      this.offset += fs.writeSync(this.number, bytes, 0, bytes.length, this.offset);
    }
    close() {
      fs.closeSync(this.number);
    }
  }

  class FileSystemDirectory extends Path {
    get uri() {
      return this.address.replace(/\/*$/, '/');
    }
    get exists() {
      try {
        return kindAt(this.path)?.isDirectory() ?? false;
      } catch {
        return false;
      }
    }
    info() {
      return { exists: this.exists, uri: this.uri, ...(this.exists && { modificationTime: this.modificationTime }) };
    }
    create({ intermediates = false, idempotent = false }: Options = {}) {
      const found = kindAt(this.path);
      if (found && !found.isDirectory()) {
        throw fail('ERR_INVALID_TYPE_FOLDER', 'A file with the same name already exists in the folder location');
      }
      if (found && idempotent) return;
      if (found) throw fail('ERR_UNABLE_TO_CREATE', 'Unable to create file or directory: it already exists');
      fs.mkdirSync(this.path, { recursive: intermediates });
    }
    /**
     * In a folder that the phone's owner has chosen. A name that is taken gets a number. An ending that the phone knows as
     * something else than `mime` is none to it.
     */
    createFile(name: string, mime: string) {
      const { name: start, ext } = parse(name);
      const isEnding = mime === (TYPES[ext] ?? UNKNOWN);
      const added = Object.keys(TYPES).find(ending => TYPES[ending] === mime) ?? '';
      const [stem, ending] = isEnding || ext === added ? [start, ext] : [name, added];
      let path = join(this.source, stem + ending);
      for (let number = 1; kindAt(path); number++) path = join(this.source, `${stem} (${number})${ending}`);
      const uri = `${this.uri}document/${encodeURIComponent(path)}`;
      fs.writeFileSync(path, '');
      foreign.set(uri, path);
      return new FileSystemFile(uri);
    }
    listAsRecords() {
      return fs.readdirSync(this.path, { withFileTypes: true }).map(entry => {
        const uri = uriOf(join(this.path, entry.name));
        return { isDirectory: entry.isDirectory(), uri: entry.isDirectory() ? `${uri}/` : uri };
      });
    }
  }

  // Failures come in the words of the native side, and what takes long comes later.
  const later = new Set(['copy', 'move', 'text', 'base64', 'bytes']);
  for (const { name, prototype } of [Path, FileSystemFile, FileSystemFileHandle, FileSystemDirectory]) {
    for (const key of Object.getOwnPropertyNames(prototype)) {
      const { value } = Object.getOwnPropertyDescriptor(prototype, key)!;
      if (key === 'constructor' || key === 'receive' || typeof value !== 'function') continue;
      const wrap = later.has(key) ? threaded : direct;
      Object.defineProperty(prototype, key, {
        value: wrap(`${name}.${key}`, value),
        configurable: true,
        writable: true,
      });
    }
  }

  return nativeModule('FileSystem', {
    documentDirectory: `${uriOf(documents)}/`,
    cacheDirectory: `${uriOf(cache)}/`,
    bundleDirectory: 'asset://',
    totalDiskSpace: 64e9,
    availableDiskSpace: 32e9,
    FileSystemFile,
    FileSystemDirectory,
    FileSystemFileHandle,
    FileSystemUploadTask: class extends SharedObject {},
    FileSystemDownloadTask: class extends SharedObject {},
    FileSystemWatcher: class extends SharedObject {},
    later: {
      async pickDirectoryAsync() {
        const [path] = await choose();
        if (!path) throw fail('ERR_PICKER_CANCELLED', 'The file picker was cancelled by the user');
        const uri = `content://com.android.externalstorage.documents/tree/${encodeURIComponent(path)}/`;
        foreign.set(uri, path);
        return new FileSystemDirectory(uri);
      },
    },
    now: {
      info: (uri: string) => {
        const found = kindAt(pathOf(uri));
        return { exists: !!found, isDirectory: found?.isDirectory() ?? null };
      },
    },
  });
}
