import { readPictureHeader } from '@/basics/picture-header';
import { createWorkerCalls } from '@/basics/worker-calls';
import { neededContent } from './file-content';
import { files } from './files';
import { pictureJobs } from './picture-jobs';
import type { Pictures } from './pictures';

const callWorker = createWorkerCalls<typeof pictureJobs>(
  () => new Worker(new URL('./picture-worker', location.href)),
  'PICTURE_UNREADABLE',
  pictureJobs,
);

export const pictures: Pictures = {
  inspect: uri => readPictureHeader((start, length) => files.read(uri, start, length)),
  async redraw(uri, target, order) {
    const { content, ...sizes } = await callWorker('drawPicture', await neededContent(uri), order);
    await files.write(target, new Uint8Array(await content.arrayBuffer()));
    return sizes;
  },
};
