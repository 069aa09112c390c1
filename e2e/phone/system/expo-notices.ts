import { randomUUID } from 'node:crypto';
import { NativeFailure, nativeModule } from './expo-core';
import type { Surroundings } from './surroundings';

type Content = { title: string | null; body: string | null; data?: object; sound?: boolean | string };
type Trigger = { type: string; channelId?: string } | null;
type Notification = { date: number; request: { identifier: string; trigger: Trigger; content: object } };
type Behavior = { shouldShowBanner?: boolean; shouldShowList?: boolean };

const TAPPED = 'expo.modules.notifications.actions.DEFAULT';

/** The phone's drawer of notices, and all modules of `expo-notifications`. */
export function noticeModules(around: Surroundings) {
  const drawer = new Map<string, Notification>();
  const channels = new Map<string, object>();
  const asked = new Map<string, Notification>();
  let lastTap: object | null = null;
  const show = (notification: Notification) => {
    // Android drops what has no channel, and all of an app that may show none.
    const { identifier, trigger } = notification.request;
    if (around.permissions.get('notices') && channels.has(trigger?.channelId ?? ''))
      drawer.set(identifier, notification);
  };
  const permission = () => {
    const known = around.permissions.get('notices');
    return {
      granted: known === true,
      status: known === true ? 'granted' : known === false ? 'denied' : 'undetermined',
      canAskAgain: known === undefined,
      expires: 'never',
      android: { importance: 3 },
    };
  };

  const emitter = nativeModule('ExpoNotificationsEmitter', {
    now: {
      getLastNotificationResponse: () => lastTap,
      clearLastNotificationResponse: () => {
        lastTap = null;
        return null;
      },
    },
  });
  const handler = nativeModule('ExpoNotificationsHandlerModule', {
    later: {
      handleNotificationAsync(id: string, { shouldShowBanner, shouldShowList }: Behavior) {
        const notification = asked.get(id);
        if (!notification)
          throw new NativeFailure(
            'ERR_NOTIFICATION_WAS_ALREADY_HANDLED',
            `Failed to handle notification ${id}, it has already been handled.`,
          );
        asked.delete(id);
        if (shouldShowBanner || shouldShowList) show(notification);
      },
    },
  });

  const modules = {
    ExpoNotificationsEmitter: emitter,
    ExpoNotificationsHandlerModule: handler,
    ExpoNotificationPermissionsModule: nativeModule('ExpoNotificationPermissionsModule', {
      later: {
        getPermissionsAsync: permission,
        requestPermissionsAsync: () => {
          if (!around.permissions.has('notices')) around.permissions.set('notices', false);
          return permission();
        },
      },
    }),
    ExpoNotificationChannelManager: nativeModule('ExpoNotificationChannelManager', {
      later: {
        getNotificationChannelsAsync: () => [...channels.values()],
        getNotificationChannelAsync: (id: string) => channels.get(id) ?? null,
        setNotificationChannelAsync: (id: string, options: object) => {
          // What is set once stays, but for its name.
          if (!channels.has(id)) channels.set(id, { id, ...options });
          return channels.get(id);
        },
        deleteNotificationChannelAsync: (id: string) => void channels.delete(id),
      },
    }),
    ExpoNotificationScheduler: nativeModule('ExpoNotificationScheduler', {
      later: {
        scheduleNotificationAsync(identifier: string, { data, sound, ...content }: Content, trigger: Trigger) {
          const notification: Notification = {
            date: Date.now(),
            request: {
              identifier,
              trigger,
              content: {
                ...content,
                sound: sound ? 'default' : null,
                ...(data && { dataString: JSON.stringify(data) }),
              },
            },
          };
          if (around.state === 'background') show(notification);
          else {
            const id = randomUUID();
            asked.set(id, notification);
            emitter.emit('onDidReceiveNotification', notification);
            handler.emit('onHandleNotification', { id, notification });
          }
          return identifier;
        },
        getAllScheduledNotificationsAsync: () => [],
        cancelScheduledNotificationAsync: () => null,
        cancelAllScheduledNotificationsAsync: () => null,
      },
    }),
    ExpoNotificationPresenter: nativeModule('ExpoNotificationPresenter', {
      later: {
        getPresentedNotificationsAsync: () => [...drawer.values()],
        dismissNotificationAsync: (id: string) => void drawer.delete(id),
        dismissAllNotificationsAsync: () => drawer.clear(),
      },
    }),
    ExpoBadgeModule: nativeModule('ExpoBadgeModule', {
      later: {
        getBadgeCountAsync: () => around.badge,
        setBadgeCountAsync: (count: number) => {
          around.badge = count;
          if (!count) drawer.clear();
          return true;
        },
      },
    }),
    ExpoPushTokenManager: nativeModule('ExpoPushTokenManager', {
      later: {
        getDevicePushTokenAsync: () => {
          throw new NativeFailure('E_REGISTRATION_FAILED', 'Unable to get Firebase Messaging instance.');
        },
      },
    }),
    ExpoNotificationCategoriesModule: nativeModule('ExpoNotificationCategoriesModule', {}),
    ExpoNotificationChannelGroupManager: nativeModule('ExpoNotificationChannelGroupManager', {}),
    ExpoBackgroundNotificationTasksModule: nativeModule('ExpoBackgroundNotificationTasksModule', {}),
    ExpoTopicSubscriptionModule: nativeModule('ExpoTopicSubscriptionModule', {}),
    NotificationsServerRegistrationModule: nativeModule('NotificationsServerRegistrationModule', {}),
  };
  return {
    modules,
    /** What stands in the drawer, newest last. */
    shown: () => [...drawer.values()].map(({ request }) => request.content as { title: string; body: string }),
    /** Its owner taps the notice with that title. */
    tap(title: string): boolean {
      const [id, notification] =
        [...drawer].find(([, { request }]) => (request.content as Content).title === title) ?? [];
      if (!id) return false;
      drawer.delete(id);
      lastTap = { actionIdentifier: TAPPED, notification };
      emitter.emit('onDidReceiveNotificationResponse', lastTap);
      return true;
    },
  };
}

/** What the app hands to others, and what they hand to it. */
export function sharingModule(around: Surroundings) {
  return nativeModule('ExpoSharing', {
    now: {
      getSharedPayloads: () => around.received,
      clearSharedPayloads: () => {
        around.received = [];
      },
    },
    later: {
      shareAsync: (url: string) => around.away(() => void around.shared.push(url)),
      getResolvedSharedPayloadsAsync: () => [],
    },
  });
}
