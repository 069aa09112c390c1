import { useEffect, useSyncExternalStore } from 'react';
import { dedicatedClient, refreshQualityAccess, watchQualityAccess } from '@/calls/quality/quality-access';

/** Whether the user may choose the quality of calls. With `refresh` the server is asked anew. */
export function useQualityAccess(refresh = false): boolean {
  useEffect(() => {
    if (refresh) void refreshQualityAccess();
  }, [refresh]);
  return useSyncExternalStore(watchQualityAccess, dedicatedClient);
}
