import { processPrivateMessage } from 'ts-mls/processMessages.js';
import { emptyPskIndex } from 'ts-mls/pskIndex.js';
import { foundGroup, joinGroup, makeKeyPackage, readWire, sealMessage } from '@/native/secure-engine/groups';
import type { Tools } from '@/native/secure-engine/state';

/** Seals a text and opens it again with nothing but the library: two people in a group of their own. */
export async function bareMls(tools: Tools, text: Uint8Array): Promise<() => Promise<void>> {
  const { suite } = tools;
  const keys = await Promise.all(
    ['1', '2'].map(async digit => {
      const { signKey, publicKey } = await suite.signature.keygen();
      const signatureKey = Buffer.from(publicKey).toString('hex');
      const member = { account: digit.repeat(64), device: digit.repeat(32), signatureKey };
      return { member, signKey: Buffer.from(signKey).toString('hex') };
    }),
  );
  const members = keys.map(({ member }) => member);
  const policy = { conversation: '3'.repeat(64), members, administrators: [members[0]!.device], revision: 1 };
  const packages = await Promise.all(keys.map(({ signKey, member }) => makeKeyPackage(tools, member, signKey)));
  const founded = await foundGroup(tools, policy, packages[0]!, [packages[1]!.publicPackage]);
  const { message: welcome } = readWire(founded.welcome!);
  if (welcome?.wireformat !== 'mls_welcome') throw new Error('No invitation');
  let sender = founded.next;
  let receiver = (await joinGroup(tools, welcome.welcome, packages[1]!)).group;

  return async () => {
    const sealed = await sealMessage(tools, sender, text);
    const { message } = readWire(sealed.wire);
    if (message?.wireformat !== 'mls_private_message') throw new Error('No message');
    const opened = await processPrivateMessage(receiver, message.privateMessage, emptyPskIndex, suite);
    [sender, receiver] = [sealed.group, opened.newState];
  };
}
