import { answerWorkerCalls } from '@/basics/worker-calls';
import { fileJobs } from './file-draft';

answerWorkerCalls(fileJobs);
