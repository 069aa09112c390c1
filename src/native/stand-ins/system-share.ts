import type { SystemShareModule } from '../system-share';

export const systemShareStandIn: SystemShareModule = {
  setContext: async () => {},
  jobs: async () => '[]',
  remove: async () => {},
  readPart: async () => null,
  wirePart: async () => null,
};
