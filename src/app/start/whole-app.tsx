import { clearRecoveryExports } from '@/account/vault/recovery-export';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { AdminPanel } from '@/features/admin/admin-panel';
import { ControlsGuide } from '@/features/help/guide/controls-guide';
import { HelpTopics } from '@/features/help/help-topics';
import { InstallGuide } from '@/features/help/install-guide';
import { EnvelopeLooks } from '@/features/letters/look/look-choices';
import { ToolLooks } from '@/features/together/tool-looks';
import { provideChatTools } from '@/screens/chat/tools/chat-tool';
import { ContactAvatarMenu } from '@/screens/people/pictures/avatar-menu';
import { changeContactPhoto } from '@/screens/people/pictures/contact-photo';
import { provideAdminPanel } from '@/screens/settings/hub/admin-link';
import { provideHelp } from '@/screens/settings/hub/help-page';
import { provideFeatureLooks } from '@/screens/settings/look/theme-preferences';
import { AndroidSigningUpdateProvider } from '@/screens/settings/update/update-provider';
import { provideButtonSound } from '@/ui/kit/controls/button';
import { Waiting } from '@/ui/kit/pages/waiting';
import { provideContactPictures } from '@/ui/kit/people/contact-pictures';
import { provideTutorialSurface } from '@/ui/kit/windows/native-sheet';
import { provideCallOverlay } from '@/ui/kit/windows/sequenced-modal';
import { buttonSound } from '@/ui/sounds/alerts';
import { callOverlay } from '../calls/call-overlay';
import { EntryGate } from '../entry-lock/entry-gate';
import { LockableWindow } from '../entry-lock/lockable-window';
import { MessengerRuntime } from '../messenger/messenger-runtime';
import { SendingRuntime } from '../next-run/sending-runtime';
import { chatTools } from '../router/chat-tools';
import { Content } from '../router/screen-router';
import { TutorialRuntime } from '../tutorial/tutorial-runtime';
import { TutorialSurface } from '../tutorial/tutorial-surface';
import { AccountSession } from './account-session';
import { provideServices } from './services';
import { SingleTabGate } from './single-tab-gate';

// A browser has not done it before.
provideServices();
provideButtonSound(() => buttonSound());
provideCallOverlay(callOverlay);
provideTutorialSurface(TutorialSurface);
provideChatTools(chatTools);
provideFeatureLooks(() => (
  <>
    <EnvelopeLooks />
    <ToolLooks />
  </>
));
provideHelp(
  () => <HelpTopics />,
  () => <ControlsGuide />,
  () => <InstallGuide />,
);
provideAdminPanel(onBack => <AdminPanel onBack={onBack} />);
provideContactPictures({
  // Its module runs when the first menu opens.
  get ContactAvatarMenu() {
    return ContactAvatarMenu;
  },
  getIdentity: () => getIdentity(),
  changeContactPhoto: (...change) => changeContactPhoto(...change),
});

export { GalleryPage } from '../gallery/gallery-page';
export { InstallPage } from './install-page';
export { clearRecoveryExports as tidyUp };

/** Everything that stands between the window and the screens, from the outside in. */
export function WholeApp({ isLanguageReady }: { isLanguageReady: boolean }) {
  return (
    <LockableWindow>
      <SingleTabGate>
        <AccountSession>
          <MessengerRuntime>
            {isLanguageReady ? (
              <EntryGate>
                <AndroidSigningUpdateProvider>
                  <Content />
                  <SendingRuntime />
                  <TutorialRuntime />
                </AndroidSigningUpdateProvider>
              </EntryGate>
            ) : (
              <Waiting />
            )}
          </MessengerRuntime>
        </AccountSession>
      </SingleTabGate>
    </LockableWindow>
  );
}
