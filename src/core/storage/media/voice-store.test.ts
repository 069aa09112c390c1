/*
 * Takes one five-byte recording through saving, playing, sending and removing, using the in-memory
 * files and the real voice store. The shared helpers fix the device, peer and message id, so each
 * test works on the same storage keys and counts on an empty device at its start. Playing is tried
 * by both routes, with metadata and without, and removal is judged by what is left in both stores.
 */
import { expect, test } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import type { VoiceMessage } from '@/core/formats/voice-message';
import { files } from '@/platform/files.memory';
import { voiceBlobs } from './blob-store';
import { device, emptyDeviceBeforeEach, id, onFullDisk, peer, switchedOffAfter } from './media-device.fixture';
import { loadVoice, loadVoiceForSend, removeVoice, saveVoice, voiceKey } from './voice-store';

emptyDeviceBeforeEach();

const voice: VoiceMessage = {
  mime: 'audio/webm',
  duration: 1200,
  bytes: 5,
  base64: encodeMediaBase64(new Uint8Array([1, 2, 3, 4, 5])),
};
/**
 * The recording without its audio. Passing it lets `loadVoice` use the prepared file; leaving it
 * out forces a read of the record.
 */
const { base64: _, ...metadata } = voice;
const save = (from: 'me' | 'peer' = 'me') => saveVoice(device.identity, peer, from, id, voice);
const load = (given?: typeof metadata) => loadVoice(device.identity, peer, 'me', id, undefined, given);

test('a recording is played from its prepared file and sent from its record', async () => {
  await save();
  expect(await loadVoiceForSend(device.identity, peer, 'me', id)).toEqual(voice);
  expect(files.held.size).toBe(0);
  expect(await load(metadata)).toEqual(voice);
  expect([...files.held.keys()].some(uri => uri.endsWith('.webm'))).toBe(true);
  // With the record gone only the prepared file can answer, so the load with metadata succeeds and
  // the one without fails.
  await voiceBlobs.remove(voiceKey(device.identity, peer, 'me', id));
  expect(await load(metadata)).toEqual(voice);
  await expect(load()).rejects.toThrow('Аудио отсутствует на этом устройстве.');
});

test('what was reported as stored is there, also when nothing more fits', async () => {
  expect(await switchedOffAfter(0, save)).toBe(false);
  await expect(load()).rejects.toThrow('Аудио отсутствует на этом устройстве.');
  expect(await switchedOffAfter(1, save)).toBe(true);
  expect(await onFullDisk(save)).toEqual(new Error('database or disk is full (13)'));
  expect(await load()).toEqual(voice);
});

test('a recording in the sealed form of older versions is played', async () => {
  await voiceBlobs.set(voiceKey(device.identity, peer, 'me', id), encryptLocal(voice, device.identity, random));
  expect(await load()).toEqual(voice);
});

test('only an own recording takes the packet that waits to be sent along', async () => {
  const outbox = `roda.history.v1:${device.identity.publicKey}:${peer}:vps-relay:outbox:${id}`;
  await voiceBlobs.set(outbox, 'packet');
  await save('me');
  await save('peer');
  await load();
  await removeVoice(device.identity, peer, 'peer', id);
  // Three entries were written: the packet and a recording from each side. Removing the peer's one
  // leaves two, so the packet is still there.
  expect((await voiceBlobs.keys()).length).toBe(2);
  await removeVoice(device.identity, peer, 'me', id);
  expect([await voiceBlobs.keys(), files.held.size]).toEqual([[], 0]);
  await expect(removeVoice(device.identity, peer, 'other' as never, id)).rejects.toThrow('Неверный отправитель.');
});
