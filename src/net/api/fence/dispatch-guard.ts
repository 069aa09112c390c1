import { isIdentifier, isRecord } from '@/basics/record-checks';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { requireSignedIn } from '../access/session';
import type { RequestBody } from '../client/request';
import type { ServerClient } from '../client/server-client';
import { textDispatchAuthTiming } from '../diagnostics/unused-traces';
import { assertLegacyRtcWrite, type RtcWritePermit } from './call-signal-permit';
import { audienceOf, fileUploadKey, storyUploadKey } from './dispatch-audience';
import type { LegacyWriteContext } from './legacy-write-context';
import { assertLegacyWrite } from './legacy-write-fence';

const MOST_UPLOADS = 256;

export const dispatchGuardOperations = {
  /** Ties the client to one profile for its whole life. */
  bindOutboundOwner(this: ServerClient, key: string): void {
    if (!isIdentifier(key, 64) || (this.outboundOwner !== undefined && this.outboundOwner !== key)) {
      throw profileChanged();
    }
    this.outboundOwner = key;
  },

  /** The parts of an upload and its end don't say whom they are for, so the client remembers it from the start. */
  rememberLegacyUpload(this: ServerClient, key: string, context: LegacyWriteContext): void {
    const known = this.legacyUploads.get(key);
    if (known) {
      if (JSON.stringify(known) !== JSON.stringify(context)) throw new Error('LEGACY_UPLOAD_AUDIENCE_CHANGED');
      return;
    }
    this.legacyUploads.set(key, context);
    const [oldest] = this.legacyUploads.keys();
    if (this.legacyUploads.size > MOST_UPLOADS) this.legacyUploads.delete(oldest!);
  },

  /** The last look at every request before it leaves: whoever forgot to ask the fence is stopped here. */
  async guardLegacyDispatch(
    this: ServerClient,
    path: string,
    body: RequestBody | undefined,
    signalContext: RtcWritePermit | undefined,
  ): Promise<void> {
    const audience = body && audienceOf(this, path, body);
    if (!body || !audience) return;
    const context = audience === 'unknown' ? fallbackAudience(this) : audience;
    const fields = isRecord(body) ? body : {};
    requireSignedIn();
    const { publicKey: owner } = await getIdentity();
    this.bindOutboundOwner(owner);

    if (path === '/api/envelope' && fields.kind === 'signal' && signalContext) {
      const { recipient, id, nonce, ciphertext } = fields;
      await assertLegacyRtcWrite(owner, signalContext, recipient, id, { nonce, ciphertext });
    } else {
      const isText = path === '/api/envelope' && fields.kind === 'message' && fields.contentType === 'text';
      await assertLegacyWrite(owner, context, this.origin, isText ? textDispatchAuthTiming() : undefined);
    }
    requireSignedIn();
    if ((await getIdentity()).publicKey !== owner) throw profileChanged();

    if (path === '/api/files/start') this.rememberLegacyUpload(fileUploadKey(fields.id), context);
    if (path === '/api/stories/files/start') this.rememberLegacyUpload(storyUploadKey(fields.id), context);
  },
};

/** Without recipients an audience is blocked by any secure chat. */
function fallbackAudience({ pairScope }: ServerClient): LegacyWriteContext {
  return pairScope ? { kind: 'peer', peer: pairScope.peer } : { kind: 'audience' };
}

function profileChanged(): Error {
  return new Error('Профиль изменился. Откройте диалог заново.');
}
