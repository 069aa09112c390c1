import { answerWorkerCalls } from '@/basics/worker-calls';
import { segmentJobs } from './segment-sealing';

answerWorkerCalls(segmentJobs);
