import { AccountBackup } from '@/account/vault/account-backup';
import { Socialization } from '@/features/letters/hub/socialization';
import { SocialRuntime } from '@/features/letters/runtime/social-runtime';
import { LiveLocationRuntime } from '@/features/places/live/live-location-runtime';
import { StatusRuntime } from '@/features/stories/status-runtime';
import { OverdueChallengeEnds } from '@/features/together/challenge/sending/overdue-ends';
import { TogetherSharedDelivery } from '@/features/together/shared/delivery';
import { InvitationRuntime } from '@/screens/account/connect/invitation-runtime';
import { SignInAgain } from '@/screens/account/entry/sign-in-again';
import { ProfileCoverRuntime } from '@/screens/people/covers/cover-runtime';
import { LocalContentMigrationRuntime } from '../migration/migration-runtime';
import { CacheWarning } from '../prompts/cache-warning';
import { SystemShareRuntime } from '../sealed-shares/share-runtime';
import { AppBadgeRuntime } from './badge-runtime';
import { DialogContacts } from './dialog-contacts';
import { GroupRuntime } from './group-runtime';
import { MessageToastTimer } from './message-toast-timer';
import { SoundOutput } from './sound-output';

/** What works beside the screens while a session is open, a line for each. `enabled` says whether the profile has a name. */
export function Runtimes({ enabled }: { enabled: boolean }) {
  return (
    <>
      <AccountBackup enabled={enabled} />
      {enabled && <CacheWarning />}
      <AppBadgeRuntime enabled={enabled} />
      <DialogContacts />
      <GroupRuntime enabled={enabled} />
      {enabled && <InvitationRuntime />}
      <LiveLocationRuntime />
      <LocalContentMigrationRuntime />
      <MessageToastTimer />
      <SoundOutput />
      <OverdueChallengeEnds />
      <ProfileCoverRuntime />
      <SignInAgain />
      <Socialization />
      <SocialRuntime enabled={enabled} />
      <StatusRuntime />
      <SystemShareRuntime enabled={enabled} />
      <TogetherSharedDelivery />
    </>
  );
}
