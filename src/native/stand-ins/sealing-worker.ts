import { answerWorkerCalls } from '@/basics/worker-calls';
import { createSealingJobs } from './sealing-jobs';

answerWorkerCalls(createSealingJobs());
