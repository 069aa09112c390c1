import plugins from 'expo/config-plugins.js';

const { AndroidConfig, withAndroidColors, withAndroidStyles, withStringsXml } = plugins;
const { assignColorValue } = AndroidConfig.Colors;
const { assignStylesValue, getAppThemeGroup } = AndroidConfig.Styles;
const { buildResourceItem } = AndroidConfig.Resources;
const { setStringItem } = AndroidConfig.Strings;

const BACKGROUND = 'splashscreen_background';

/**
 * What a phone shows of the app before and around its own screens: its name where it isn't `Rivu` (`locales` in `app.json` has
 * that for Russian), and an empty page while it starts. The app has its own dark looks, whatever the phone is set to: by night
 * the phone would write white on light pages.
 *
 * @type {import('expo/config-plugins').ConfigPlugin<{ name: string, background: string }>}
 */
export default (config, { name, background }) => {
  const named = withStringsXml(config, strings => {
    setStringItem([buildResourceItem({ name: 'app_name', value: name })], strings.modResults);
    return strings;
  });
  const coloured = withAndroidColors(named, colours => {
    assignColorValue(colours.modResults, { name: BACKGROUND, value: background });
    return colours;
  });
  return withAndroidStyles(coloured, styles => {
    const start = { name: 'Theme.App.SplashScreen', parent: 'AppTheme' };
    for (const parent of [getAppThemeGroup(), start]) {
      const value = `@color/${BACKGROUND}`;
      assignStylesValue(styles.modResults, { add: true, parent, name: 'android:windowBackground', value });
    }
    const app = styles.modResults.resources.style.find(({ $ }) => $.name === 'AppTheme');
    app.$.parent = 'Theme.AppCompat.Light.NoActionBar';
    return styles;
  });
};
