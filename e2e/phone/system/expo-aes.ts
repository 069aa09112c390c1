import { type CipherGCMTypes, createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { direct, NativeFailure, nativeModule, SharedObject, threaded } from './expo-core';

type Input = Uint8Array | string;
type Format = 'bytes' | 'base64' | undefined;
type Config = { ivLength?: number; tagLength?: number };

const bytesOf = (input: Input) => (typeof input === 'string' ? Buffer.from(input, 'base64') : Buffer.from(input));
const formatted = (bytes: Buffer, format: Format) =>
  format === 'base64' ? bytes.toString('base64') : new Uint8Array(bytes);
const cipherOf = (key: Buffer) => `aes-${key.length * 8}-gcm` as CipherGCMTypes;

class EncryptionKey extends SharedObject {
  constructor(readonly content: Buffer) {
    super();
    if (![16, 24, 32].includes(content.length)) {
      const message = `EncryptionKey cannot be created from bytes of length '${content.length}'`;
      throw new NativeFailure('ERR_INVALID_KEY_LENGTH', message);
    }
  }
  static generate = threaded(
    'EncryptionKey.generate',
    (size: number = 256) => new EncryptionKey(randomBytes(size / 8)),
  );
  static import = threaded('EncryptionKey.import', (input: Input, encoding?: 'hex' | 'base64') => {
    if (typeof input !== 'string') return new EncryptionKey(Buffer.from(input));
    if (!encoding)
      throw new NativeFailure('ERR_MISSING_STRING_ENCODING', "'encoding' argument must be provided for string input");
    return new EncryptionKey(Buffer.from(input, encoding));
  });
  get size() {
    return this.content.length * 8;
  }
  bytes = threaded('EncryptionKey.bytes', () => new Uint8Array(this.content));
  encoded = threaded('EncryptionKey.encoded', (encoding: 'hex' | 'base64') => this.content.toString(encoding));
}

class SealedData extends SharedObject {
  readonly ivSize: number;
  readonly tagSize: number;
  constructor(
    { ivLength = 12, tagLength = 16 }: Config,
    readonly content: Buffer,
  ) {
    super();
    this.ivSize = ivLength;
    this.tagSize = tagLength;
    if (content.length < ivLength + tagLength) {
      throw new NativeFailure('ERR_INVALID_SEALED_DATA_CONFIG', 'Invalid SealedData config');
    }
  }
  static fromCombined = direct(
    'SealedData.fromCombined',
    (combined: Uint8Array, config?: Config) => new SealedData(config ?? {}, Buffer.from(combined)),
  );
  static fromParts = direct('SealedData.fromParts', (iv: Input, text: Input, tag?: Uint8Array | number) => {
    const parts = [bytesOf(iv), bytesOf(text), ...(typeof tag === 'object' ? [Buffer.from(tag)] : [])];
    const tagLength = typeof tag === 'number' ? tag : (tag?.length ?? 16);
    return new SealedData({ ivLength: parts[0]!.length, tagLength }, Buffer.concat(parts));
  });
  get combinedSize() {
    return this.content.length;
  }
  get parts() {
    const end = this.content.length - this.tagSize;
    return {
      iv: this.content.subarray(0, this.ivSize),
      text: this.content.subarray(this.ivSize, end),
      tag: this.content.subarray(end),
    };
  }
  iv = threaded('SealedData.iv', (format: Format) => formatted(this.parts.iv, format));
  tag = threaded('SealedData.tag', (format: Format) => formatted(this.parts.tag, format));
  combined = threaded('SealedData.combined', (format: Format) => formatted(this.content, format));
  ciphertext = threaded(
    'SealedData.ciphertext',
    ({ includeTag = false, outputFormat }: { includeTag?: boolean; outputFormat?: Format } = {}) =>
      formatted(includeTag ? this.content.subarray(this.ivSize) : this.parts.text, outputFormat),
  );
}

type EncryptOptions = { nonce?: Input | number; tagLength?: number; additionalData?: Input };
type DecryptOptions = { output?: Format; additionalData?: Input };

export const aesModule = () =>
  nativeModule('ExpoCryptoAES', {
    EncryptionKey,
    SealedData,
    later: {
      encryptAsync(plain: Input, { content: key }: EncryptionKey, options?: EncryptOptions) {
        const { nonce = 12, tagLength = 16, additionalData } = options ?? {};
        const iv = typeof nonce === 'number' ? randomBytes(nonce) : bytesOf(nonce);
        const cipher = createCipheriv(cipherOf(key), key, iv, { authTagLength: tagLength });
        if (additionalData) cipher.setAAD(bytesOf(additionalData));
        const sealed = [iv, cipher.update(bytesOf(plain)), cipher.final(), cipher.getAuthTag()];
        return new SealedData({ ivLength: iv.length, tagLength }, Buffer.concat(sealed));
      },
      decryptAsync({ parts, tagSize }: SealedData, { content: key }: EncryptionKey, options?: DecryptOptions) {
        try {
          const cipher = createDecipheriv(cipherOf(key), key, parts.iv, { authTagLength: tagSize });
          if (options?.additionalData) cipher.setAAD(bytesOf(options.additionalData));
          cipher.setAuthTag(parts.tag);
          return formatted(Buffer.concat([cipher.update(parts.text), cipher.final()]), options?.output);
        } catch (error) {
          throw new NativeFailure('ERR_DECRYPTION_FAILED', `AES decryption failed: ${(error as Error).message}`);
        }
      },
    },
  });
