import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { withDangerousMod } from 'expo/config-plugins.js';

const SCHEDULER = 'android/src/main/java/expo/modules/backgroundtask/BackgroundTaskScheduler.kt';
const ANY_RUN = 'return workInfos.firstOrNull()\n';
const PLANNED_RUN =
  'return workInfos.firstOrNull { it.state == WorkInfo.State.RUNNING || it.state == WorkInfo.State.ENQUEUED }\n';

/**
 * Each start of the process looks whether regular work is planned. `expo-background-task` 56 takes any run that the phone
 * remembers, finished ones too, and then plans anew: that cuts off the run for which the process was started.
 *
 * @param {string} source
 */
export function mendScheduler(source) {
  if (source.includes(PLANNED_RUN)) return source;
  if (source.includes(ANY_RUN)) return source.replace(ANY_RUN, PLANNED_RUN);
  throw new Error(
    'expo-background-task has changed. From version 58 on it needs no scripts/android-background-work.mjs.',
  );
}

/**
 * Mends the package before the Android app is built; `package.json` has it built from its sources.
 *
 * @type {import('expo/config-plugins').ConfigPlugin}
 */
export default config =>
  withDangerousMod(config, [
    'android',
    prepared => {
      const { resolve } = createRequire(join(prepared.modRequest.projectRoot, 'package.json'));
      const path = join(dirname(resolve('expo-background-task/package.json')), SCHEDULER);
      // A new file: other clones may share the one that was installed.
      writeFileSync(`${path}.new`, mendScheduler(readFileSync(path, 'utf8')));
      renameSync(`${path}.new`, path);
      return prepared;
    },
  ]);
