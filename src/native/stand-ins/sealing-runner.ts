import { createInPlaceRunner, type RunSealing } from './sealing-in-place';

export const runSealing: RunSealing = createInPlaceRunner();
