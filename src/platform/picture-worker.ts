import { createSerialQueue } from '@/basics/serial-queue';
import { answerWorkerCalls } from '@/basics/worker-calls';
import { drawPicture } from './picture-drawing';

// One after the other: an album unfolded all at once would fill the memory of a phone.
const queue = createSerialQueue();

answerWorkerCalls({
  drawPicture: (...args: Parameters<typeof drawPicture>) => queue.run('pictures', () => drawPicture(...args)),
});
