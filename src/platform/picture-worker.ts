import { answerWorkerCalls } from '@/basics/worker-calls';
import { pictureJobs } from './picture-jobs';

answerWorkerCalls(pictureJobs);
