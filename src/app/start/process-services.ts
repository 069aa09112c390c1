import { showBadgeUnkept } from '@/android/push/badge/badge-keeper';
import { registerNativeReceptionTask } from '@/android/reception/headless-tasks';
import { registerAndroidPushRegistrationTask } from '@/android/reception/registration-task';
import { restoreGroupsFromPush, retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { defineLocationTask } from '@/chat/location/live-position';
import { previewFallbackCall } from '@/chat/personal/calls/call-preview';
import { retainedMessenger } from '@/chat/personal/messenger/messenger-runtime';
import { restoreMessengerFromPush } from '@/chat/personal/messenger/push-restore';
import { listSocialLettersFor } from '@/model/letters/letter-store';
import { hasSecureGroupChats } from '@/secure/protocol/chat/group-status';
import { provideServices } from './services';

/** The phone may have started the process for one of these tasks alone. */
export function provideProcessServices(): void {
  provideServices();
  defineLocationTask();
  registerNativeReceptionTask({
    // The messenger is loaded when a task needs it: whoever opens the app sees something first.
    restoreMessenger: ticket => restoreMessengerFromPush(ticket),
    previewCall: (...call) => previewFallbackCall(...call),
    async showBadge() {
      const hub = retainedMessenger();
      if (hub?.identity) {
        await showBadgeUnkept(hub, retainedGroupRuntime(), await listSocialLettersFor(hub.identity));
      }
    },
    groups: {
      restore: ticket => restoreGroupsFromPush(ticket),
      areOnline: () => !!retainedGroupRuntime()?.online,
      haveSecureChats: owner => hasSecureGroupChats(owner),
    },
  });
  registerAndroidPushRegistrationTask();
}
