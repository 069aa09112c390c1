/** A failure that its reader can mend: shown as one line, without a stack. */
export class PlainFailure extends Error {}

/** Runs a command of the workshop. What a user can mend ends it with one line, everything else with its stack; both with exit 1. */
export async function runCommand(command: () => Promise<void>): Promise<void> {
  try {
    await command();
  } catch (error) {
    const { code, message } = error as { code?: string; message?: string };
    if (error instanceof PlainFailure) console.error(message);
    else if (code === 'ENOSPC' || code === 'SQLITE_FULL') console.error(DISK_FULL);
    else console.error(error);
    process.exit(1);
  }
}

export const DISK_FULL = 'The disk is full: free some space and try again.';
