import { createHmac, timingSafeEqual } from 'node:crypto';

/* The messages of a relay for calls as RFC 8489 (STUN) and RFC 8656 (TURN) write them, with IPv4 addresses. */

const COOKIE = 0x2112a442;
const HEADER = 20;
const INTEGRITY_BYTES = 20;

export const REQUEST = {
  binding: 0x001,
  allocate: 0x003,
  refresh: 0x004,
  createPermission: 0x008,
  channelBind: 0x009,
} as const;
/** Neither of them is answered. */
export const INDICATION = { send: 0x016, data: 0x017 } as const;
export const SUCCESS = 0x100;
export const FAILURE = 0x110;

export const ATTRIBUTE = {
  userName: 0x0006,
  integrity: 0x0008,
  errorCode: 0x0009,
  channelNumber: 0x000c,
  lifetime: 0x000d,
  peerAddress: 0x0012,
  data: 0x0013,
  realm: 0x0014,
  nonce: 0x0015,
  relayedAddress: 0x0016,
  mappedAddress: 0x0020,
} as const;

export type Address = { readonly address: string; readonly port: number };
export type Attribute = readonly [type: number, value: Buffer];

export type Message = {
  readonly type: number;
  /** By which its answer is known. */
  readonly id: Buffer;
  /** The first value of this kind. */
  get(attribute: number): Buffer | undefined;
  /** Whether its sender knows `key`. */
  isSignedWith(key: Buffer): boolean;
};

/** Nothing unless `bytes` are a whole message. */
export function readMessage(bytes: Buffer): Message | undefined {
  if (bytes.length < HEADER || bytes.readUInt32BE(4) !== COOKIE) return undefined;
  if (bytes.readUInt16BE(2) !== bytes.length - HEADER) return undefined;
  const attributes = new Map<number, Buffer>();
  let place = HEADER;
  // What follows the signature isn't signed.
  while (place + 4 <= bytes.length && !attributes.has(ATTRIBUTE.integrity)) {
    const type = bytes.readUInt16BE(place);
    const start = place + 4;
    const end = start + bytes.readUInt16BE(place + 2);
    if (end > bytes.length) return undefined;
    if (!attributes.has(type)) attributes.set(type, bytes.subarray(start, end));
    place = start + padded(end - start);
  }
  const signature = attributes.get(ATTRIBUTE.integrity);
  return {
    type: bytes.readUInt16BE(0),
    id: bytes.subarray(8, HEADER),
    get: attribute => attributes.get(attribute),
    isSignedWith(key) {
      if (signature?.length !== INTEGRITY_BYTES) return false;
      // The signature covers a length that counts itself, and nothing behind it.
      const signed = Buffer.from(bytes.subarray(0, place - 4 - INTEGRITY_BYTES));
      signed.writeUInt16BE(place - HEADER, 2);
      return timingSafeEqual(signature, sign(signed, key));
    },
  };
}

/** With a `key` the message proves that it comes from somebody who knows it. */
export function writeMessage(type: number, id: Buffer, attributes: readonly Attribute[], key?: Buffer): Buffer {
  const content = Buffer.concat(attributes.flatMap(([name, value]) => writeAttribute(name, value)));
  const head = Buffer.alloc(8);
  head.writeUInt16BE(type, 0);
  head.writeUInt16BE(content.length + (key ? 4 + INTEGRITY_BYTES : 0), 2);
  head.writeUInt32BE(COOKIE, 4);
  const message = Buffer.concat([head, id, content]);
  return key ? Buffer.concat([message, ...writeAttribute(ATTRIBUTE.integrity, sign(message, key))]) : message;
}

function writeAttribute(name: number, value: Buffer): Buffer[] {
  return [shorts(name, value.length), value, Buffer.alloc(padded(value.length) - value.length)];
}

const sign = (bytes: Buffer, key: Buffer) => createHmac('sha1', key).update(bytes).digest();
const padded = (length: number) => Math.ceil(length / 4) * 4;

export function shorts(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 2);
  for (const [place, value] of values.entries()) buffer.writeUInt16BE(value, place * 2);
  return buffer;
}

/** Addresses travel mixed with the cookie. */
export function writeAddress({ address, port }: Address): Buffer {
  const host = address.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
  const buffer = Buffer.from([0, 1, 0, 0, 0, 0, 0, 0]);
  buffer.writeUInt16BE(port ^ (COOKIE >>> 16), 2);
  buffer.writeUInt32BE((host ^ COOKIE) >>> 0, 4);
  return buffer;
}

/** Nothing for one that isn't of IPv4. */
export function readAddress(value: Buffer | undefined): Address | undefined {
  if (value?.length !== 8 || value[1] !== 1) return undefined;
  const host = (value.readUInt32BE(4) ^ COOKIE) >>> 0;
  const address = [24, 16, 8, 0].map(shift => (host >>> shift) & 255).join('.');
  return { address, port: value.readUInt16BE(2) ^ (COOKIE >>> 16) };
}
