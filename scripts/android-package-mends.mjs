import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { withDangerousMod } from 'expo/config-plugins.js';

/** What is wrong in the native half of packages, and has no way around it above. */
const MENDS = [
  // A start of the process for regular work looks whether such work is planned. It took any run that the phone remembers,
  // finished ones too, and planned anew: that cuts off the run that has just begun. Version 58 needs no mend.
  {
    file: 'expo-background-task/android/src/main/java/expo/modules/backgroundtask/BackgroundTaskScheduler.kt',
    wrong: 'workInfos.firstOrNull()',
    right: 'workInfos.firstOrNull { it.state == WorkInfo.State.RUNNING || it.state == WorkInfo.State.ENQUEUED }',
  },
  // A single text file came as a text that isn't there.
  {
    file: 'expo-sharing/android/src/main/java/expo/modules/sharing/dataParsers/SimpleShareIntentDataParser.kt',
    wrong: 'if (type == "text/plain") {',
    right: 'if (type == "text/plain" && intent.hasExtra(Intent.EXTRA_TEXT)) {',
  },
  // Who has read everything kept the last number on the app's icon.
  {
    file: 'expo-notifications/android/src/main/java/expo/modules/notifications/badge/BadgeHelper.kt',
    wrong: '} else {\n        ShortcutBadger.applyCountOrThrow(context.applicationContext, badgeCount)\n      }',
    right: '}\n      ShortcutBadger.applyCountOrThrow(context.applicationContext, badgeCount)',
  },
];

/**
 * Mends the installed packages before the Android app is built; `package.json` has these built from their sources.
 *
 * @type {import('expo/config-plugins').ConfigPlugin}
 */
export default config =>
  withDangerousMod(config, [
    'android',
    prepared => {
      const { resolve } = createRequire(join(prepared.modRequest.projectRoot, 'package.json'));
      for (const { file, wrong, right } of MENDS) {
        const [name, ...path] = file.split('/');
        const source = join(dirname(resolve(`${name}/package.json`)), ...path);
        const text = readFileSync(source, 'utf8');
        if (text.includes(right)) continue;
        if (!text.includes(wrong))
          throw new Error(`${name} has changed: does it still need android-package-mends.mjs?`);
        // A new file: other clones may share the one that was installed.
        writeFileSync(`${source}.new`, text.replace(wrong, right));
        renameSync(`${source}.new`, source);
      }
      return prepared;
    },
  ]);
