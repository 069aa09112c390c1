import { createSerialQueue } from '@/basics/serial-queue';
import { drawPicture } from './picture-drawing';

// One after the other: an album unfolded all at once would fill the memory of a phone.
const queue = createSerialQueue();

export const pictureJobs = {
  drawPicture: (...args: Parameters<typeof drawPicture>) => queue.run('pictures', () => drawPicture(...args)),
};
