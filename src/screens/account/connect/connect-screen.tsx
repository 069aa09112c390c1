import { t } from '@/core/i18n/language';
import type { ConnectScreenProps } from '@/screens/shell/screen-properties';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { AccountPanel } from '../entry/account-panel';
import { useContactEntryTheme } from '../look/entry-look';
import { NoticeLine } from '../look/notices';
import { WarmContactEntry } from '../look/warm-entry';
import { MenuPage, SharePage } from './code-pages';
import { ConnectHead } from './connect-head';
import { ConnectScreen as LinkInvitation } from './link-invitation';
import { AccountRequired, OpenCodes } from './open-codes';
import { ReceivePage } from './receive-page';
import { useAccountConnect } from './use-account-connect';

/** Where two people find each other. */
export function ConnectScreen(props: ConnectScreenProps) {
  const isByLink = props.initialAccess !== undefined || props.invitation !== undefined;
  return (
    <SectionTypography enabled={false}>
      {isByLink ? <LinkInvitation {...props} /> : <AccountConnect {...props} />}
    </SectionTypography>
  );
}

/** By a short code that one person makes and the other types. */
export function AccountConnect({ settings, onBack, onReady }: ConnectScreenProps) {
  useContactEntryTheme();
  const connect = useAccountConnect({ settings, onReady });
  const { screen, go, isBusy } = connect;
  const goBack = () => {
    if (isBusy) return;
    if (screen === 'menu') onBack();
    else goUnlessAsked(() => go('menu'));
  };
  useBackRequest(screen !== 'menu', goBack);

  if (screen === 'legacy') {
    return <LinkInvitation settings={settings} onBack={() => go('menu')} onReady={onReady} />;
  }
  return (
    <Page screen={`connect-${screen}`}>
      <WarmContactEntry>
        <ConnectHead onHome={onBack} onBack={goBack} disabled={isBusy} />
        {!connect.required && <NoticeLine notice={connect.error} />}
        {connect.notice !== '' && (
          <SectionText accessibilityLiveRegion="polite" style={g.good}>
            {t(connect.notice)}
          </SectionText>
        )}
        {screen === 'menu' && <MenuPage connect={connect} />}
        {screen === 'share' && <SharePage connect={connect} />}
        {screen === 'receive' && <ReceivePage connect={connect} />}
        {screen === 'account' ? (
          <AccountPanel mode="vps-relay" hideBrandFooter />
        ) : (
          connect.required && <AccountRequired onPress={() => go('account')} />
        )}
        <OpenCodes connect={connect} />
      </WarmContactEntry>
    </Page>
  );
}
