import { vi } from 'vitest';
import { emptyCall } from '@/calls/state/call-state';
import { SERVER, sealed, somebody } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { Contact } from '@/model/contacts/contact-record';
import { openProfile, person } from '@/model/contacts/contacts.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Dialog } from './dialog';
import { Messenger } from './messenger';

/** Signs somebody in who has a device token at the server. */
export async function signIn(login: string, token = 'e'.repeat(64)): Promise<string> {
  const { identity } = somebody(login);
  const { publicKey } = identity;
  await nativeProfile.commit(identity, login, SERVER, [
    [`roda.auth.v1:${publicKey}:${SERVER}`, sealed(token, identity)],
    [`roda.account.v1:${publicKey}`, sealed({ login }, identity)],
    [`roda.server-access.v1:${publicKey}`, sealed({ url: SERVER }, identity)],
  ]);
  return publicKey;
}

/** A started hub of the open profile, whose reception loop does nothing but count how often it was asked for. */
export async function startedHub() {
  await openProfile();
  const hub = idleHub();
  await hub.start();
  return hub;
}

export function idleHub() {
  const loop = { poll: vi.fn(async () => {}), wake: vi.fn(), wakeInbox: vi.fn(), requestWake: vi.fn() };
  return Object.assign(new Messenger(vi.fn(), vi.fn()), loop);
}

/** Adds a contact whose chat is loaded in no time, unless `load` says otherwise. */
export function addDialog(
  hub: Messenger,
  letter: string,
  { load = async () => {}, ...more }: Partial<Dialog> & { load?: () => Promise<void>; contact?: Contact } = {},
) {
  const conversation = {
    load: vi.fn(load),
    connectServer: vi.fn(async () => {}),
    close: vi.fn(),
    closeAndWait: vi.fn(async () => {}),
    outbox: { retryRefused() {} },
  };
  const dialog = {
    contact: person(letter),
    conversation: conversation as unknown as Dialog['conversation'],
    messages: [] as readonly ChatMessage[],
    status: '',
    call: { ...emptyCall },
    error: '',
    audioBlocked: false,
    unread: 0,
    initialized: false,
    ...more,
  };
  hub.dialogs.set(dialog.contact.publicKey, dialog);
  return { ...conversation, dialog, peer: dialog.contact.publicKey };
}
