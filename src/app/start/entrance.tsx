import { useCallback, useEffect, useLayoutEffect, useState } from 'react';
import { language, loadTexts, t } from '@/core/i18n/language';
import { loadLanguagePreference } from '@/core/i18n/language-preference';
import { isFirstVisit } from '@/platform/first-visit';
import { expectProfile } from '@/platform/next-start';
import { restartApp } from '@/platform/restart-app';
import { singleTab } from '@/platform/single-tab';
import { beginWith, type FirstStep } from '@/screens/account/entry/first-step';
import { AccountStartMenu } from '@/screens/account/entry/start-menu';
import { HomeLogo } from '@/ui/kit/brand/home-logo';
import { Button } from '@/ui/kit/controls/button';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { Waiting } from '@/ui/kit/pages/waiting';
import { SectionText } from '@/ui/kit/text/section-text';
import { isInstallLink } from './install-link';
import { isSomebodyNew } from './somebody-new';
import { loadStoredLook, useStoredLook } from './stored-look';

/** By then the start menu has been painted, on a slow phone, too. */
const AFTER_PAINT_MS = 150;

/** Where nothing was ever kept, the start menu needn't wait for the storage. */
const isSurelyNew = () => isFirstVisit() && !isInstallLink();

let loaded: typeof import('./whole-app') | undefined;

/** With the texts of the chosen language: a browser fetches them on their own, too. */
async function loadWholeApp() {
  const texts = loadLanguagePreference().then(() => loadTexts(language()));
  const [app] = await Promise.all([import('./whole-app'), texts]);
  loaded = app;
  return app;
}

/**
 * Leads into the whole app, whose code a browser fetches on its own. Somebody new doesn't wait for it: they see the start
 * menu at once, and the rest comes while they read.
 */
export function Entrance() {
  const isLanguageReady = useStoredLook();
  const [place, setPlace] = useState<'unknown' | 'menu' | 'install' | 'app' | 'unreachable'>(
    isSurelyNew() ? 'menu' : 'unknown',
  );
  const enter = useCallback((first: 'install' | 'app' = 'app') => {
    // Whoever has gone back to the menu meanwhile stays there.
    const leadTo = (next: typeof first | 'unreachable') => setPlace(place => (place === 'menu' ? place : next));
    setPlace('unknown');
    loadWholeApp().then(
      () => leadTo(first),
      () => leadTo('unreachable'),
    );
  }, []);
  const begin = (step: FirstStep) => {
    beginWith(step, () => setPlace(place => (place === 'app' ? place : 'menu')));
    enter();
  };
  useLayoutEffect(() => {
    if (isSurelyNew()) {
      const look = async () => {
        void loadStoredLook();
        // Another tab or a broken storage may still stand in the way, or a profile that only `public/ahead.js` didn't know of.
        const isNew = await isSomebodyNew().catch(() => false);
        expectProfile(!isNew);
        if (isNew) return;
        await loadWholeApp();
        setPlace(place => (place === 'menu' ? 'app' : place));
      };
      const timer = setTimeout(() => void look().catch(() => {}), AFTER_PAINT_MS);
      return () => clearTimeout(timer);
    }
    // Whatever is wrong with the device, the whole app tells it.
    isSomebodyNew().then(
      isNew => {
        expectProfile(!isNew);
        if (!isNew) enter();
        else if (isInstallLink()) enter('install');
        else setPlace('menu');
      },
      () => enter(),
    );
  }, [enter]);
  const isInApp = place === 'app';
  useEffect(() => {
    if (isInApp) return;
    return singleTab.watch(change => {
      // The new page tells where the profile is open, as the whole app does.
      if (change === 'lost') void restartApp('The profile was opened in another tab');
    });
  }, [isInApp]);

  if (isInApp && loaded) return <loaded.WholeApp isLanguageReady={isLanguageReady} />;
  if (place === 'install' && loaded) return <loaded.InstallPage goOn={() => setPlace('menu')} />;
  if (place === 'menu' && isLanguageReady) return <FirstMenu begin={begin} />;
  if (place === 'unreachable') return <UnreachablePage retry={() => enter()} />;
  return <Waiting />;
}

/** The whole app's own start menu, before the app is there. */
function FirstMenu({ begin }: { begin: (step: FirstStep) => void }) {
  useEffect(() => {
    const load = async () => (await loadWholeApp()).tidyUp();
    // What fails now is tried again when somebody presses a button.
    const timer = setTimeout(() => void load().catch(() => {}), AFTER_PAINT_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <Page screen="account-entry">
      <HomeLogo />
      <AccountStartMenu
        onCreate={() => begin('create')}
        onLogin={() => begin('login')}
        onRestore={() => begin('restore')}
      />
    </Page>
  );
}

function UnreachablePage({ retry }: { retry: () => void }) {
  return (
    <Page screen="unreachable">
      <SectionText accessibilityRole="alert" style={g.error}>
        {t('Не удалось загрузить эту страницу. Проверьте интернет и попробуйте ещё раз.')}
      </SectionText>
      <Button onPress={retry}>{t('Попробовать снова')}</Button>
    </Page>
  );
}
