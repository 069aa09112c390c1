import { clearCallDiagnostics, exportCallDiagnostics } from '@/calls/quality/diagnostics';
import { clearMediaTransferDiagnostics, readMediaTransferDiagnostics } from '@/core/storage/media/transfer-diagnostics';
import { clearServerRequestDiagnostics, readServerRequestDiagnostics } from '@/net/api/diagnostics/request-trace';
import { clearReceptionDiagnostics, readReceptionDiagnostics } from './reception-record';

/** Android hands an app no longer text than about twice this. */
const MOST_CHARACTERS = 200_000;

const sources = {
  reception: readReceptionDiagnostics,
  media: readMediaTransferDiagnostics,
  requests: readServerRequestDiagnostics,
};

/** What the device has noted of its last calls, as JSON text. What can't be read or has nothing to tell is left out. */
export async function exportCallDiagnosticsReport(): Promise<string> {
  const report = JSON.parse(exportCallDiagnostics());
  for (const [name, read] of Object.entries(sources)) {
    // Without a value it doesn't get into the text.
    report[name] = await read().catch(() => undefined);
  }
  let text = JSON.stringify(report, undefined, 2);
  while (text.length > MOST_CHARACTERS && report.calls.length > 1) {
    report.calls.shift();
    text = JSON.stringify(report, undefined, 2);
  }
  return text;
}

/** Clears each source, whatever became of the others, and then fails with the first failure. */
export async function clearCallDiagnosticsReport(): Promise<void> {
  const failures: unknown[] = [];
  for (const clear of [
    clearServerRequestDiagnostics,
    clearReceptionDiagnostics,
    clearMediaTransferDiagnostics,
    async () => clearCallDiagnostics(),
  ]) {
    await clear().catch(error => failures.push(error));
  }
  if (failures.length) throw failures[0];
}
