import type { Clipboard } from './clipboard';

export const clipboard: Clipboard = {
  setText: text =>
    navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    ),
  getText: () => navigator.clipboard.readText().catch(() => ''),
  async setImage(coming, mime) {
    const image = coming.then(bytes => asPng(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mime })));
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': image })]);
  },
};

// Browsers take no other picture format than this one.
async function asPng(image: Blob): Promise<Blob> {
  if (image.type === 'image/png') return image;
  const picture = await createImageBitmap(image);
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')!.drawImage(picture, 0, 0);
  picture.close();
  return await canvas.convertToBlob({ type: 'image/png' });
}
