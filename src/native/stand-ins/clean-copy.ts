import type { CleanCopyModule } from '../clean-copy';

/** A phone makes clean copies in its native module only. */
export const cleanCopyStandIn: CleanCopyModule | null = null;
