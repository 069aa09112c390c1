import plugins from 'expo/config-plugins.js';

const START = '    super.onCreate(null)\n  }\n';

const MENDED = `    // The phone hands what has opened the app over again to whoever comes back to it after it was ended. What an
    // activity has saved tells that, and what the list of recent apps starts anew has a mark.
    val isFromRecents = (intent.flags and Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0
    if (savedInstanceState != null || isFromRecents) intent = Intent(Intent.ACTION_MAIN)
${START}
  // A link that comes before the app's script runs is what has opened the app.
  override fun onNewIntent(intent: Intent) {
    setIntent(intent)
    super.onNewIntent(intent)
  }
`;

/**
 * A link or share that opens the app reaches it each time that people use it, and not again when they come back to the app.
 *
 * @type {import('expo/config-plugins').ConfigPlugin}
 */
export default config =>
  plugins.withMainActivity(config, activity => {
    const { contents } = activity.modResults;
    if (contents.includes(MENDED)) return activity;
    if (!contents.includes(START)) throw new Error('The Android activity has changed: see android-openings.mjs.');
    activity.modResults.contents = contents
      .replace('import android.os.Build\n', 'import android.content.Intent\nimport android.os.Build\n')
      .replace(START, MENDED);
    return activity;
  });
