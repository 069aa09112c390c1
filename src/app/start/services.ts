import { provideMessageAlerts } from '@/android/push/message-notices';
import { createPushRegistration } from '@/android/push/registration';
import { followAndroidBackground } from '@/android/reception/background-sync';
import { recallServerTime } from '@/basics/shared-time';
import { provideCallAlerts } from '@/calls/state/system-call-host';
import { provideMessengerSounds } from '@/chat/messenger-sounds';
import { provideCallSessions } from '@/chat/personal/calls/call-session';
import { provideProfileServices } from '@/core/crypto/profile/native-profile';
import { provideLocalChatMedia } from '@/core/storage/cache/media-resources';
import { clearTemporaryCache } from '@/core/storage/cache/temporary-cache';
import { clearPreparedMediaOwner } from '@/core/storage/media/prepared-media';
import { clearStreamedVideoOwner } from '@/core/storage/media/streamed-video-marks';
import { clearDraftsOwner } from '@/model/letters/drafts/draft-stores';
import { localChatMedia, provideStreamingVideos } from '@/model/messages/local/chat-loaders';
import { provideChatRecovery } from '@/net/api/fence/unused-recovery';
import { provideSecureSessions } from '@/secure/protocol/chat/session-services';

// Loaded when they are first needed: few starts change the profile or find it blocked, and with the first two comes the
// whole engine of secure chats.
const secureProfile = () =>
  (require('@/secure/protocol/profile/lifecycle') as typeof import('@/secure/protocol/profile/lifecycle'))
    .secureProfileLifecycle;
const automaticChats = () =>
  require('@/secure/lifecycle/automatic/service') as typeof import('@/secure/lifecycle/automatic/service');
const chatMoves = () =>
  require('@/secure/lifecycle/migration/clear-way') as typeof import('@/secure/lifecycle/migration/clear-way');
const ordinaryPermit = () =>
  require('@/secure/protocol/chat/ordinary-permit') as typeof import('@/secure/protocol/chat/ordinary-permit');
const messengerSounds = () => (require('./messenger-sounds') as typeof import('./messenger-sounds')).messengerSounds;
const callConnection = () =>
  require('@/calls/session/open-peer-session') as typeof import('@/calls/session/open-peer-session');
const callQuality = () =>
  require('@/calls/quality/quality-settings') as typeof import('@/calls/quality/quality-settings');
const callAlerts = () => (require('./call-alerts') as typeof import('./call-alerts')).callAlerts;
const messageAlerts = () => require('./message-alert') as typeof import('./message-alert');
const pushPolicy = () => (require('./push-policy') as typeof import('./push-policy')).androidPushPolicy();
const videoRuntime = () =>
  (
    require('@/chat/media/runtime/native-runtime') as typeof import('@/chat/media/runtime/native-runtime')
  ).mediaV2Runtime();

/**
 * Hands the lower floors what they need of higher ones, before anything reads the profile; a second call changes nothing.
 * A start without an interface needs it too, so nothing that is drawn belongs here.
 */
export function provideServices(): void {
  recallServerTime().catch(() => {});
  provideProfileServices({
    lifecycle: {
      beforeActivate: (...change) => secureProfile().beforeActivate(...change),
      beforeClose: (...closing) => secureProfile().beforeClose(...closing),
    },
    async clearPreparedMediaOwner(publicKey) {
      await clearStreamedVideoOwner(publicKey);
      await clearPreparedMediaOwner(publicKey);
      await clearDraftsOwner(publicKey);
      // It has pictures of every chat that was looked at today. What can't be deleted now goes tomorrow.
      await clearTemporaryCache().catch(() => {});
    },
  });
  provideChatRecovery({
    allow: (...question) => ordinaryPermit().allowUnusedChatRecovery(...question),
    readOrigin: () => ordinaryPermit().readOrdinaryChatRecoveryOrigin(),
  });
  provideSecureSessions({
    flushRetirements: (...rest) => secureProfile().flushRetirements(...rest),
    beforeMigration: (...move) => chatMoves().clearWayForChat(...move),
    prepareChat: (...chat) => automaticChats().automaticallyPrepareSecureChat(...chat),
    prepareChats: owner => automaticChats().synchronizeAutomaticSecureChats(owner),
  });
  provideLocalChatMedia(peer => localChatMedia(peer));
  provideStreamingVideos(videoRuntime);
  provideMessengerSounds({
    message: (...sound) => messengerSounds().message(...sound),
    ring: (...tone) => messengerSounds().ring(...tone),
    stopRinging: () => messengerSounds().stopRinging(),
    stopMuted: () => messengerSounds().stopMuted(),
  });
  provideCallSessions({
    open: options => callConnection().openPeerSession(options),
    get quality() {
      return callQuality();
    },
  });
  provideCallAlerts(callAlerts);
  provideMessageAlerts(notice => messageAlerts().messageAlert(notice));
  followAndroidBackground(() => createPushRegistration(pushPolicy));
}
