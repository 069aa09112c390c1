import { writeByDraft } from '@/platform/file-draft';
import { SOURCES } from './source-folder';

// Runs inside a Web Worker: the page would stumble over the many pieces of a large file.
self.onmessage = ({ data: { name, url } }: MessageEvent<{ name: string; url: string }>) => {
  fetch(url)
    .then(({ body }) => writeByDraft([SOURCES], name, body!))
    .then(
      () => self.postMessage(true),
      () => self.postMessage(false),
    );
};
