import { isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { assertPairWritable, pairEpoch } from '@/core/storage/history/pair-state';
import { PROFILE_CHANGED } from '../../access/client-owner';
import type { RequestBody } from '../../client/request';
import type { ServerClient } from '../../client/server-client';
import { assertLegacyWrite } from '../../fence/legacy-write-fence';

/** Whom a streamed video is for. Two audiences are equal when their JSON texts are: `peer` first, an empty epoch left out. */
export type MediaV2Audience = { readonly peer: string; readonly epoch?: string };

const START = '/api/media-v2/start';
export const SEGMENTS = '/api/media-v2/segments';
/** They name the transfer alone. */
const LATER_WRITES = new Set(['/api/media-v2/finalize', '/api/media-v2/cancel']);

const MOST_UPLOADS = 256;

export const mediaV2AudienceOperations = {
  /** A transfer stays with the contact, and the pairing, that it began with. */
  rememberMediaV2Upload(this: ServerClient, id: string, peer: string, epoch?: string): MediaV2Audience {
    if (!isHex(id, 32) || !isIdentifier(peer, 64)) throw new Error('Неверные данные потоковой передачи видео.');
    const audience = { peer, ...(epoch && { epoch }) };
    const known = this.mediaV2Uploads.get(id);
    if (known && JSON.stringify(known) !== JSON.stringify(audience)) throw new Error('MEDIA_V2_AUDIENCE_CHANGED');
    this.mediaV2Uploads.set(id, audience);
    const [oldest] = this.mediaV2Uploads.keys();
    if (this.mediaV2Uploads.size > MOST_UPLOADS) this.mediaV2Uploads.delete(oldest!);
    return audience;
  },

  /** The last look at what leaves for a streamed video: its contact must still be one, and the profile the same. */
  async guardMediaV2Dispatch(
    this: ServerClient,
    path: string,
    body: RequestBody | undefined,
    given?: MediaV2Audience,
  ): Promise<void> {
    const isGuarded = path === SEGMENTS || (body && (path === START || LATER_WRITES.has(path)));
    if (!isGuarded) return;
    const audience = given ?? audienceOf(this, path, body);
    if (!isIdentifier(audience?.peer, 64)) throw new Error('Неверный адрес потоковой передачи видео.');

    const profile = leaseProfile(PROFILE_CHANGED);
    const { publicKey: owner } = await profile.identity();
    this.bindOutboundOwner(owner);
    const { peer, epoch = pairEpoch(owner, peer) } = audience!;
    assertPairWritable(owner, peer, epoch);
    await profile.wait(assertLegacyWrite(owner, { kind: 'peer', peer }, this.base));
    assertPairWritable(owner, peer, epoch);
    if (path === START && isRecord(body)) this.rememberMediaV2Upload(body.id as string, peer, epoch);
  },
};

function audienceOf(client: ServerClient, path: string, body: RequestBody | undefined): MediaV2Audience | undefined {
  if (body instanceof Uint8Array) return client.mediaV2BinaryContext.get(body);
  if (!isRecord(body)) return undefined;
  const { id, recipient, pairEpoch: epoch } = body;
  if (path !== START) return client.mediaV2Uploads.get(id as string);
  return { peer: recipient as string, ...(typeof epoch === 'string' && { epoch }) };
}

/** The pairing that the client's chat with this contact was opened in. */
export function scopeEpoch({ pairScope }: ServerClient, peer: string): string | undefined {
  return pairScope?.peer === peer ? pairScope.epoch : undefined;
}
