import { isExactRecord, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { hasRecording } from '@/chat/personal/transport/packet-kinds';
import { decodeBase64, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { isSoundBox } from '@/core/crypto/sealed-packets';
import { type Attachment, parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES, ORDINARY_VIDEO_MAX_BYTES, partCount } from '@/core/formats/attachment-limits';
import { parseVoice, VOICE_MAX_CIPHER_HEX } from '@/core/formats/voice-message';
import { OUTGOING_KEY } from '@/core/storage/media/media-records';
import { type GroupWire, openGroupPayload } from '@/model/messages/groups/group-wire';
import { inspectOutgoingEnvelope } from '../profile-copy/outgoing-envelope';
import { archiveDamaged } from './archive-format';
import type { BackupCryptoProvider } from './backup-crypto';
import type { MessageMedia } from './message-media';

const MOST_PARTS = partCount(ORDINARY_VIDEO_MAX_BYTES);
/** Hex characters of a sealed part that the server takes. */
const LONGEST_SENT = 710_000;

const PERSONAL =
  /^(file:[0-9a-f]{64}:([0-9a-f]{64}):(?:me|peer):([0-9a-f]{32}):)(part|wire|wire-compact):(0|[1-9]\d{0,2})$/;
const GROUP = /^group-file:[0-9a-f]{64}:([0-9a-f]{32}):([0-9a-f]{32}):(.+)$/;
const GROUP_FILE = /^([0-9a-f]{64}):([0-9a-f]{32}):(?:part:(0|[1-9]\d{0,2})|voice)$/;
const GROUP_WIRE = /^wire:([0-9a-f]{32}):(shared|shared-compact|[0-9a-f]{64}):(0|[1-9]\d{0,2})$/;

type OpenFile = { readonly prefix: string; readonly meta: Attachment; readonly bytes: Uint8Array; parts: number };
/** A part as it was sealed to be sent. */
type SealedPart = { readonly digest: string; readonly isOversized: boolean };

function demand(isSound: boolean): asserts isSound {
  if (!isSound) throw archiveDamaged();
}

/** Holds files and recordings against what the messages say of them. The parts of one file stand together. */
export class MediaChecks {
  readonly #whole = new Set<string>();
  readonly #groupWires = new Map<string, GroupWire>();
  readonly #sealed = new Map<string, SealedPart>();
  /** By the key of the part that was too long, the one that was sealed in its place. */
  readonly #compact = new Map<string, SealedPart>();
  #file: OpenFile | undefined;

  constructor(
    private readonly identity: Identity,
    private readonly told: MessageMedia,
    private readonly provider: BackupCryptoProvider,
  ) {}

  /** `open` gives what is sealed in `text`. */
  async take(key: string, text: string, open: () => Promise<unknown>): Promise<void> {
    const [, prefix, peer, id, form, index] = PERSONAL.exec(key) ?? [];
    if (this.#file && !key.startsWith(this.#file.prefix)) await this.#closeFile();
    if (form === 'part') await this.#takePart(prefix!, Number(index), await open());
    else if (form) await this.#takeSealed(key, form, inspectOutgoingEnvelope(text, this.identity, peer!, id!), text);
    else if (key.startsWith('group-file:')) await this.#takeOfGroup(key, await open());
    else if (OUTGOING_KEY.test(key)) this.#checkOutgoing(key, text);
    else {
      demand(!key.startsWith('file:'));
      this.#takeVoice(key, await open());
    }
  }

  async finish(): Promise<void> {
    await this.#closeFile();
    for (const [source, { digest }] of this.#compact) {
      const sealed = this.#sealed.get(source);
      demand(sealed?.isOversized === true && sealed.digest === digest);
    }
    const { files, voices } = this.told.kept();
    if (!files.every(({ prefix }) => this.#whole.has(prefix))) {
      throw new Error('В копии отсутствует часть вложения. Полная копия не создана.');
    }
    if (!voices.every(key => this.#whole.has(key))) {
      throw new Error('В копии отсутствует голосовое сообщение. Полная копия не создана.');
    }
  }

  async #takePart(prefix: string, index: number, part: unknown): Promise<void> {
    const told = this.told.file(prefix);
    if (!told) {
      // Of a message that is no longer there. It goes along: what is left over on the device is removed there.
      demand(isRecord(part) && part.index === index && index < MOST_PARTS && typeof part.base64 === 'string');
      return;
    }
    const { meta } = told;
    const base64 = parseFilePart(part, meta, index);
    demand(index < meta.parts && !this.#whole.has(prefix));
    this.#file ??= { prefix, meta, bytes: new Uint8Array(meta.bytes), parts: 0 };
    this.#file.bytes.set(decodeBase64(base64), index * FILE_PART_BYTES);
    this.#file.parts++;
  }

  async #closeFile(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    if (!file) return;
    const { prefix, meta, bytes, parts } = file;
    // Of a file that the device needn't have it may have some parts.
    const isWhole = parts === meta.parts;
    if (!isWhole && !this.told.file(prefix)?.isKept) return;
    if (!isWhole || hex(await this.provider.digest(bytes)) !== meta.digest) {
      throw new Error('Размер или контрольная сумма вложения не совпадает. Копия отклонена.');
    }
    this.#whole.add(prefix);
  }

  #takeVoice(key: string, value: unknown): void {
    const { mime, duration, bytes } = parseVoice(value);
    const meta = this.told.voice(key)?.meta;
    if (meta && (meta.mime !== mime || meta.duration !== duration || meta.bytes !== bytes)) {
      throw new Error('Содержимое голосового не совпадает с его описанием. Копия отклонена.');
    }
    this.#whole.add(key);
  }

  #checkOutgoing(key: string, text: string): void {
    const [, , peer, id] = OUTGOING_KEY.exec(key)!;
    const packet = inspectOutgoingEnvelope(text, this.identity, peer!, id!);
    demand(hasRecording(packet));
    parseVoice(packet.data.voice);
  }

  async #takeSealed(key: string, form: string, packet: { type: string; data: unknown }, text: string): Promise<void> {
    const index = Number(key.slice(key.lastIndexOf(':') + 1));
    demand(packet.type === 'file-part' && isRecord(packet.data) && packet.data.index === index);
    await this.#noteSealed(key, form, packet.data.base64, JSON.parse(text));
  }

  async #noteSealed(key: string, form: string, base64: unknown, box: unknown): Promise<void> {
    demand(typeof base64 === 'string' && isSoundBox(box, VOICE_MAX_CIPHER_HEX));
    const digest = hex(await this.provider.digest(encodeUtf8(base64)));
    const isOversized = box.ciphertext.length > LONGEST_SENT;
    if (form.endsWith('-compact')) {
      demand(!isOversized);
      this.#compact.set(key.replace('-compact:', ':'), { digest, isOversized });
    } else this.#sealed.set(key, { digest, isOversized });
  }

  async #takeOfGroup(key: string, value: unknown): Promise<void> {
    const [, group, epoch, rest = ''] = GROUP.exec(key) ?? [];
    const [isFile, , , part] = GROUP_FILE.exec(rest) ?? [];
    if (isFile && part === undefined) this.#takeVoice(key, value);
    else if (isFile) await this.#takePart(key.slice(0, key.lastIndexOf('part:')), Number(part), value);
    else if (/^outbox:[0-9a-f]{32}$/.test(rest)) await this.#takeGroupWire(`${group}:${epoch}`, rest.slice(7), value);
    else {
      const [, wireId, form, index] = GROUP_WIRE.exec(rest) ?? [];
      demand(wireId !== undefined && group !== undefined);
      if (form!.startsWith('shared')) await this.#takeShared(key, value, { group, epoch: epoch!, wireId, form: form! });
      else {
        const packet = inspectOutgoingEnvelope(JSON.stringify(value), this.identity, form!, wireId);
        const { groupId, senderEpoch, index: at } = packet.data as { [member: string]: unknown };
        demand(packet.type === 'file-part' && groupId === group && senderEpoch === epoch && at === Number(index));
      }
    }
  }

  async #takeGroupWire(place: string, messageId: string, value: unknown): Promise<void> {
    const [groupId, epoch] = place.split(':');
    demand(isRecord(value) && value.senderEpoch === epoch && value.messageId === messageId);
    const wire = value as GroupWire;
    demand(Array.isArray(wire.deliveries) && wire.deliveries.length <= (wire.format === 2 ? 50 : 49));
    let payloadDigest: string | undefined;
    if (wire.format === 2) {
      const { payload, payloadKey, id, revision, kind } = wire;
      const content = openGroupPayload(payload, payloadKey);
      const told = { v: 2, groupId, wireId: id, revision, sender: this.identity.publicKey, senderEpoch: epoch, kind };
      demand(isRecord(content) && content.messageId === messageId);
      demand(Object.entries(told).every(([member, expected]) => content[member] === expected));
      payloadDigest = hex(await this.provider.digest(unhex(payload.nonce + payload.ciphertext)));
    }
    for (const { recipient, nonce, ciphertext } of wire.deliveries) {
      const text = JSON.stringify({ nonce, ciphertext });
      const data = inspectOutgoingEnvelope(text, this.identity, recipient, wire.id).data as {
        [member: string]: unknown;
      };
      demand(data.groupId === groupId && data.messageId === messageId && data.senderEpoch === epoch);
      demand(payloadDigest === undefined || data.payloadDigest === payloadDigest);
    }
    this.#groupWires.set(`${place}:${wire.id}`, wire);
  }

  async #takeShared(
    key: string,
    box: unknown,
    { group, epoch, wireId, form }: { group: string; epoch: string; wireId: string; form: string },
  ): Promise<void> {
    const wire = this.#groupWires.get(`${group}:${epoch}:${wireId}`);
    const index = Number(key.slice(key.lastIndexOf(':') + 1));
    demand(wire?.file !== undefined && isIntegerWithin(index, 0, wire.file.parts - 1));
    const content = openGroupPayload(box, wire.payloadKey);
    demand(isExactRecord(content, ['v', 'groupId', 'wireId', 'index', 'base64']));
    demand(content.groupId === group && content.wireId === wireId);
    await this.#noteSealed(key, form, parseFilePart(content, wire.file, index), box);
  }
}
