import { expect, test } from 'vitest';
import { groupOf, idOf, newPerson } from '@/chat/groups/groups.fixture';
import { rememberBlockedContacts } from '@/chat/personal/messenger/blocked-contacts';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { random } from '@/core/crypto/profile/native-profile';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { androidPushPolicy } from './push-policy';

test('a push announces neither blocked people nor muted groups', async () => {
  resetDevice();
  const me = await openProfile();
  const [quiet, blocked, plain] = [person('a', { notificationSound: false }), person('b'), person('c')];
  await storeContacts(me, [quiet, blocked, plain]);
  await rememberBlockedContacts([blocked.publicKey]);
  const people = [newPerson('Anna')];
  const purpose = { kind: 'together', tool: 'point', cardId: idOf(9), creator: people[0]!.publicKey } as const;
  const groups = [{ muted: true }, {}, { purpose }].map((more, at) => groupOf(people, { id: idOf(at + 1), ...more }));
  await keyValueStore.setItem(`roda.groups.v1:${me.publicKey}`, encryptLocal(groups, me, random));
  expect(await androidPushPolicy()).toMatchObject({
    peers: [{ key: quiet.publicKey, sound: false }, { key: plain.publicKey }],
    mutedGroups: [idOf(1), idOf(3)],
  });
});
