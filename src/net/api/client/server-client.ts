import type { ConnectionMode } from '@/core/formats/connection-mode';
import { watchMessengerLifecycle } from '@/net/events/messenger-lifecycle';
import { type ServerEvent, watchServerEvents } from '@/net/events/server-events';
import { assertActionAllowed } from '../access/allowed-actions';
import { isBareOrigin, isSafeScheme } from '../access/server-access';
import { dispatchGuardOperations } from '../fence/dispatch-guard';
import type { LegacyWriteContext } from '../fence/legacy-write-context';
import type { MediaV2ProtocolReply } from '../frames/media-v2-records';
import { administrationOperations } from '../operations/administration';
import { callOperations } from '../operations/calls';
import { connectionSpeedOperations } from '../operations/connection-speed';
import { contactAndDeviceOperations } from '../operations/contacts-and-devices';
import { envelopeSessionOperations } from '../operations/envelope-sessions';
import { envelopeOperations } from '../operations/envelopes';
import { fileTransferOperations } from '../operations/file-transfer';
import { groupAndStoryOperations } from '../operations/groups-and-stories';
import { linkPreviewAndMapOperations } from '../operations/link-previews-and-maps';
import { type PresenceAudience, presenceOperations } from '../operations/presence';
import { secureRelayOperations } from '../operations/secure-relay';
import type { MediaV2Audience } from '../operations/streaming-video/media-v2-audience';
import { streamingVideoOperations } from '../operations/streaming-video/streaming-video';
import { nativeStreamingVideoOperations } from '../operations/streaming-video/streaming-video-native';
import { invalidateTurn } from '../records/relay-credentials';
import { requestOperations } from './request';

/** Every operation of the server, by area: each file holds its methods, written with `this: ServerClient`. */
const operations = {
  ...requestOperations,
  ...dispatchGuardOperations,
  ...administrationOperations,
  ...callOperations,
  ...connectionSpeedOperations,
  ...contactAndDeviceOperations,
  ...envelopeSessionOperations,
  ...envelopeOperations,
  ...fileTransferOperations,
  ...groupAndStoryOperations,
  ...linkPreviewAndMapOperations,
  ...presenceOperations,
  ...secureRelayOperations,
  ...streamingVideoOperations,
  ...nativeStreamingVideoOperations,
};

type Operations = typeof operations;

export interface ServerClient extends Operations {}

/** One profile's client of one server. Every call goes through `request`. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the last line gives the class what the interface promises
export class ServerClient {
  readonly token: string;
  readonly mode: ConnectionMode;
  readonly instance: string | undefined;
  readonly legacyUploads = new Map<string, LegacyWriteContext>();
  readonly legacyBinaryContext = new WeakMap<Uint8Array, LegacyWriteContext>();
  readonly mediaV2Uploads = new Map<string, MediaV2Audience>();
  readonly mediaV2BinaryContext = new WeakMap<Uint8Array, MediaV2Audience>();
  readonly eventSubscriptions = new Set<() => void>();
  readonly abort = new AbortController();
  hasScopedRoomDirectory = false;
  readonly guardsGroupPartDispatch = true;
  readonly supportsGroupFourPartUpload = true;
  readonly supportsGroupDeliverySnapshot = true;
  readonly base: string;
  /** The owning profile, bound once by `bindOutboundOwner`. */
  outboundOwner?: string;
  /** The name of this device, whose part of the inbox is read. Without one an acknowledgement is for all devices of the person. */
  device?: string;
  /** The one contact that this client serves, with the pairing in which its chat was opened. */
  pairScope?: { readonly peer: string; readonly epoch?: string };
  /** Every request waits for it, and fails with it. */
  mayAsk?: () => Promise<void>;
  /** Whom the server last agreed to report on, so that the list needn't be sent again. */
  presenceAudience?: PresenceAudience | undefined;
  /** The one announcement that this device takes streamed video. */
  mediaV2Registration?: Promise<MediaV2ProtocolReply> | undefined;

  constructor(url: string, token: string, mode: ConnectionMode, instance?: string) {
    assertActionAllowed(mode, 'vps-signaling');
    const address = new URL(url);
    if (!isBareOrigin(address)) throw new Error('Укажите только адрес сервера без пути, пароля и параметров.');
    if (!isSafeScheme(address)) {
      throw new Error('Для VPS требуется HTTPS. HTTP разрешён только для локального теста.');
    }
    this.token = token;
    this.mode = mode;
    this.instance = instance;
    this.base = address.origin;
  }

  get origin(): string {
    return this.base;
  }

  /** Under which the relay credentials of this client are kept. */
  get turnKey(): string {
    return `${this.base}:${this.token}`;
  }

  /** Tells when something has changed on the server. Gives back the function that ends it. */
  watchEvents(listener: (event: ServerEvent) => void): () => void {
    if (this.abort.signal.aborted) return () => {};
    const unsubscribe = watchServerEvents(this.base, this.token, listener, wake => watchMessengerLifecycle({ wake }));
    const end = () => {
      this.eventSubscriptions.delete(end);
      unsubscribe();
    };
    this.eventSubscriptions.add(end);
    return end;
  }

  /** For good: what is under way fails, and nothing is sent any more. */
  close(): void {
    for (const end of [...this.eventSubscriptions]) end();
    invalidateTurn(this.turnKey);
    this.abort.abort();
  }
}

// Behind the class's own methods, since an engine takes a hundred times as long to add one to those.
Object.setPrototypeOf(ServerClient.prototype, operations);
