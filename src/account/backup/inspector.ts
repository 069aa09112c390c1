import { isTextWithin } from '@/basics/record-checks';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { contactsKey, lettersKey, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { decryptLocalAsync } from '@/core/storage/media/native-sealing';
import { parseSocialLetters } from '@/model/letters/social-letter';
import { SecureArchiveBackupInspector } from '@/secure/backup/archive-inspector';
import { inspectSecureArchiveLedger } from '@/secure/backup/ledger-checks';
import {
  inspectProfileCopy,
  inspectProfileRecord,
  type ProfileCopy,
  profileCopyAllowsKey,
} from '../profile-copy/profile-copy';
import { archiveDamaged, type BackupRecord, MOST_RECORDS } from './archive-format';
import type { BackupCryptoProvider } from './backup-crypto';
import { MediaChecks } from './media-checks';
import { MessageMedia } from './message-media';
import { backupPreferenceKeys, LONGEST_PREFERENCE } from './preferences';

/** What a backup holds, once all of it was checked. */
export type BackupSummary = {
  /** Of the person. */
  readonly name: string;
  readonly contacts: number;
  readonly copy: ProfileCopy;
  readonly preferences: readonly (readonly [key: string, value: string])[];
  readonly letters: number;
};

/** What is known once the first record was read. */
type Profile = {
  readonly name: string;
  readonly copy: ProfileCopy;
  readonly identity: Identity;
  readonly told: MessageMedia;
  readonly media: MediaChecks;
  readonly archives: SecureArchiveBackupInspector;
};

/** Decides whether the records of a backup are one whole profile. Takes them all in their order, then `finish`. */
export class Inspector {
  readonly #seen = new Set<string>();
  readonly #preferences: [key: string, value: string][] = [];
  #profile: Profile | undefined;
  #contacts = 0;
  #letters = 0;
  #hasMedia = false;
  #records = 0;

  constructor(private readonly provider: BackupCryptoProvider) {}

  async add(record: BackupRecord): Promise<void> {
    const { store, key, value } = record;
    const name = `${store}\0${key}`;
    if (this.#seen.has(name) || ++this.#records > MOST_RECORDS) throw archiveDamaged();
    this.#seen.add(name);
    const isMedia = store === 'attachment' || store === 'voice';
    this.#hasMedia ||= isMedia;
    if (!this.#profile) {
      if (store !== 'profile' || key !== '') throw archiveDamaged();
      this.#readProfile(value);
    } else if (isMedia) await this.#addMedia(this.#profile, record);
    else if (this.#hasMedia || !this.#addRecord(this.#profile, record)) throw archiveDamaged();
  }

  /** What the messages so far say of their media. */
  get told(): MessageMedia {
    if (!this.#profile) throw archiveDamaged();
    return this.#profile.told;
  }

  async finish(): Promise<BackupSummary> {
    if (!this.#profile) throw archiveDamaged();
    const { name, copy, media, archives } = this.#profile;
    await media.finish();
    archives.finish();
    return { name, contacts: this.#contacts, copy, preferences: this.#preferences, letters: this.#letters };
  }

  #readProfile(text: string): void {
    const { name, copy } = inspectProfileCopy(text, inspectSecureArchiveLedger);
    const { identity } = copy;
    const told = new MessageMedia(identity);
    this.#profile = {
      ...{ name, copy, identity, told },
      media: new MediaChecks(identity, told, this.provider),
      archives: new SecureArchiveBackupInspector(identity, this.provider.digest),
    };
    for (const [key, value] of copy.values) {
      this.#seen.add(`value\0${key}`);
      if (key !== SETTINGS_KEY) this.#addValue(this.#profile, key, value);
    }
  }

  #addRecord(profile: Profile, { store, key, value }: BackupRecord): boolean {
    const { identity } = profile;
    if (store === 'preference') {
      this.#preferences.push([key, value]);
      return backupPreferenceKeys.includes(key) && isTextWithin(value, 0, LONGEST_PREFERENCE);
    }
    if (store === 'value') {
      if (key === SETTINGS_KEY || !profileCopyAllowsKey(key, identity.publicKey)) return false;
      this.#addValue(profile, key, value);
      return true;
    }
    if (store !== 'social' || key !== lettersKey(identity.publicKey)) return false;
    const letters = parseSocialLetters(decryptLocal(value, identity));
    this.#letters = letters.length;
    profile.told.take(key, letters);
    return true;
  }

  #addValue({ identity, told, archives }: Profile, key: string, value: string): void {
    const held = inspectProfileRecord(key, value, identity, inspectSecureArchiveLedger);
    if (secureArchiveKey(key, identity.publicKey, 'ledger')) archives.ledger(key, value);
    if (key === contactsKey(identity.publicKey)) this.#contacts = (held as unknown[]).length;
    told.take(key, held);
  }

  async #addMedia({ identity, media, archives }: Profile, record: BackupRecord): Promise<void> {
    const { store, key, value, clear } = record;
    if (secureArchiveKey(key, identity.publicKey, 'blob')) {
      await archives.blob(key, value);
      return;
    }
    const start =
      store === 'attachment' ? /^(?:group-)?file:([0-9a-f]{64}):/ : /^(?:roda\.history\.v1:)?([0-9a-f]{64}):/;
    if (start.exec(key)?.[1] !== identity.publicKey) throw archiveDamaged();
    await media.take(key, value, async () => clear ?? decryptLocalAsync(value, identity));
  }
}
