import { type ReactNode, useEffect, useState } from 'react';
import { t } from '@/core/i18n/language';
import { restartApp } from '@/platform/restart-app';
import { singleTab } from '@/platform/single-tab';
import { BrandText } from '@/ui/kit/brand/wordmark';
import { Button } from '@/ui/kit/controls/button';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { loadStoredLook } from './stored-look';

type Holder = 'unknown' | 'here' | 'elsewhere';

/** Draws the app only where it may use the profile: a browser can have it open in several tabs. */
export function SingleTabGate({ children }: { children: ReactNode }) {
  const [holder, setHolder] = useState<Holder>('unknown');
  useEffect(() => {
    const stop = singleTab.watch(change => {
      if (change === 'free') void startLate(() => setHolder('here'));
      else {
        setHolder('elsewhere');
        // Whatever this page still has in memory will be out of date: only a new page may go on later.
        void restartApp('The profile was opened in another tab');
      }
    });
    singleTab.claim().then(
      isGiven => setHolder(isGiven ? 'here' : 'elsewhere'),
      // Where locks are forbidden so is storage, and the page of the profile tells what is wrong with that.
      () => setHolder('here'),
    );
    return stop;
  }, []);

  if (holder === 'here') return children;
  if (holder === 'unknown') return null;
  return <OtherTabPage onTaken={() => startLate(() => setHolder('here'))} />;
}

/** The other tab may have changed how the app looks. */
async function startLate(start: () => void): Promise<void> {
  await loadStoredLook();
  start();
}

function OtherTabPage({ onTaken }: { onTaken: () => Promise<void> }) {
  const [isBusy, setBusy] = useState(false);
  const takeOver = async () => {
    setBusy(true);
    await singleTab.takeOver();
    await onTaken();
  };
  return (
    <Page screen="other-tab">
      <BrandText size={34} interactive={false} />
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Rivu открыт в другой вкладке')}
      </SectionText>
      <SectionText style={g.body}>
        {t('Ваш профиль может работать только в одной вкладке. Закройте другую или продолжите здесь.')}
      </SectionText>
      <Button disabled={isBusy} onPress={() => void takeOver()}>
        {t('Продолжить здесь')}
      </Button>
    </Page>
  );
}
