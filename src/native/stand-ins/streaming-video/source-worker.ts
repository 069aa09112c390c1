import { sourceFolder } from './source-folder';

async function copy(name: string, url: string): Promise<void> {
  const { body } = await fetch(url);
  const file = await (await sourceFolder()).getFileHandle(name, { create: true });
  // It shows only at the end: there is never half a copy.
  await body!.pipeTo(await file.createWritable());
}

// Runs inside a Web Worker: the page would stumble over the many pieces of a large file.
self.onmessage = ({ data: { name, url } }: MessageEvent<{ name: string; url: string }>) => {
  copy(name, url).then(
    () => self.postMessage(true),
    () => self.postMessage(false),
  );
};
