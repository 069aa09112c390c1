import { isIdentifier, isRecord } from '@/basics/record-checks';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import type { RequestBody } from '../client/request';
import type { ServerClient } from '../client/server-client';
import { assertLegacyRtcWrite, type RtcWritePermit } from './call-signal-permit';
import { audienceOf, fileUploadKey, storyUploadKey } from './dispatch-audience';
import type { LegacyWriteContext } from './legacy-write-context';
import { assertLegacyWrite } from './legacy-write-fence';

const MOST_UPLOADS = 256;
const PROFILE_CHANGED = 'Профиль изменился. Откройте диалог заново.';

export const dispatchGuardOperations = {
  /** Ties the client to one profile for its whole life. */
  bindOutboundOwner(this: ServerClient, key: string): void {
    if (!isIdentifier(key, 64) || (this.outboundOwner !== undefined && this.outboundOwner !== key)) {
      throw new Error(PROFILE_CHANGED);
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
    const profile = leaseProfile(PROFILE_CHANGED);
    const { publicKey: owner } = await profile.identity();
    this.bindOutboundOwner(owner);

    if (path === '/api/envelope' && fields.kind === 'signal' && signalContext) {
      const { recipient, id, nonce, ciphertext } = fields;
      await assertLegacyRtcWrite(owner, signalContext, recipient, id, { nonce, ciphertext });
    } else {
      await assertLegacyWrite(owner, context, this.origin);
    }
    profile.check();

    if (path === '/api/files/start') this.rememberLegacyUpload(fileUploadKey(fields.id), context);
    if (path === '/api/stories/files/start') this.rememberLegacyUpload(storyUploadKey(fields.id), context);
  },
};

/** Without recipients an audience is blocked by any secure chat. */
function fallbackAudience({ pairScope }: ServerClient): LegacyWriteContext {
  return pairScope ? { kind: 'peer', peer: pairScope.peer } : { kind: 'audience' };
}
