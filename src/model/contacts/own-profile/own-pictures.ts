import { getIdentity } from '@/core/crypto/profile/native-profile';
import { createLiveRecord } from '../live-record';
import { readCover } from './cover';
import { loadOwnProfilePhoto } from './photo';

/** The own photo as a data URL, or the empty text, for all who show it. */
export const ownPhoto = createLiveRecord<string>(
  async () => (await loadOwnProfilePhoto(await getIdentity()))?.photo ?? '',
);

/** The picture behind the own profile, likewise. */
export const ownCover = createLiveRecord<string>(async () => (await readCover()).cover?.image ?? '');
