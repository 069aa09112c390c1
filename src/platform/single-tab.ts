/**
 * One profile, one running app: a second one would damage the queues of the first. `claim` answers whether this one may
 * start. When it may not, "free" tells later that the other one has ended and this one now holds the profile.
 * "lost" tells that another took the profile over: this one must stop at once.
 */
export type SingleTab = {
  claim(): Promise<boolean>;
  /** Takes the profile from the other one, which is told. */
  takeOver(): Promise<void>;
  watch(listener: (change: 'free' | 'lost') => void): () => void;
};

/** The phone's system runs an app once. */
export const singleTab: SingleTab = {
  claim: async () => true,
  takeOver: async () => {},
  watch: () => () => {},
};
