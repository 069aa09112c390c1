import { type ComponentType, createElement } from 'react';
import type { Screens } from '@/screens/shell/screen-properties';
import { memo } from '@/ui/theme/look';

/** The module of each screen runs when that is first shown. A screen is drawn again only when what it is given has changed. */
export const screens: Screens = {
  HomeScreen: late(
    () => (require('@/screens/home/home-screen') as typeof import('@/screens/home/home-screen')).HomeScreen,
  ),
  ConnectScreen: late(
    () =>
      (require('@/screens/account/connect/connect-screen') as typeof import('@/screens/account/connect/connect-screen'))
        .ConnectScreen,
  ),
  NetworkChat: late(
    () =>
      (
        require('@/screens/chat/personal-chat/network-chat') as typeof import('@/screens/chat/personal-chat/network-chat')
      ).NetworkChat,
  ),
  GroupChat: late(
    () => (require('@/screens/groups/chat/group-chat') as typeof import('@/screens/groups/chat/group-chat')).GroupChat,
  ),
};

function late<Props extends object>(load: () => ComponentType<Props>): ComponentType<Props> {
  return memo((props: Props) => createElement(load(), props));
}
