import { waveFile } from '@/basics/wave-file';
import { digestFile, hex } from '@/core/crypto/codecs';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { saveSocialLetter } from '@/model/letters/letter-store';
import { buildSocialBundle, type DescribedMedium } from '@/model/letters/social-bundle';
import type { SocialLetter } from '@/model/letters/social-letter';
import { randomBytes } from '@/platform/random';
import { makeClip } from './sample-clip';

type Medium = DescribedMedium & { data: Uint8Array };

/** Puts a letter on this device that its app will send as soon as it runs. One with `films` holds something of everything. */
export async function leaveLetter(
  letter: Pick<SocialLetter, 'peer' | 'title' | 'text' | 'mode'>,
  photos: number,
  films: boolean,
): Promise<void> {
  await nativeProfile.initialize();
  const identity = await getIdentity();
  const id = hex(randomBytes(16));
  const media: Medium[] = [];
  for (let photo = 0; photo < photos; photo++) media.push(await photograph(photo));
  if (films) media.push(await film('round'), await film('original'), record(), note);
  const made = media.length ? await buildSocialBundle(media, digestFile) : undefined;
  if (made) await saveAttachment(identity, letter.peer, id, made.attachment.meta, made.attachment.bytes);
  const content = made && { attachment: made.attachment.meta, bundle: made.bundle };
  await saveSocialLetter(identity, { id, from: 'me', ...letter, ...content, time: Date.now(), status: 'pending' });
}

async function photograph(hue: number): Promise<Medium> {
  const canvas = new OffscreenCanvas(1600, 1200);
  const pen = canvas.getContext('2d')!;
  for (let line = 0; line < 1200; line += 10) {
    pen.fillStyle = `hsl(${hue * 90 + line / 20} 60% 55%)`;
    pen.fillRect(0, line, 1600, 10);
  }
  const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  return { name: `sea ${hue}.jpg`, mime: 'image/jpeg', kind: 'image', data: await bytesOf(picture) };
}

async function film(videoShape: 'round' | 'original'): Promise<Medium> {
  const { url } = await makeClip(2, 320, 320);
  const data = await bytesOf(await (await fetch(url)).blob());
  return { name: 'hello.mp4', mime: 'video/mp4', kind: 'video', videoShape, duration: 2000, data };
}

function record(): Medium {
  const samples = Int16Array.from({ length: 16_000 }, (_, index) => 8000 * Math.sin(index / 8));
  return { name: 'voice.wav', mime: 'audio/wav', kind: 'audio', duration: 1000, data: waveFile(samples, 16_000) };
}

const note: Medium = {
  name: 'Gutschein für zwei.txt',
  mime: 'text/plain',
  kind: 'file',
  data: new TextEncoder().encode('Two tickets'),
};

const bytesOf = async (content: Blob) => new Uint8Array(await content.arrayBuffer());
