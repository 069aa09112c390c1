/*
 * Gives a chat its tool for places: how messages with a place are filled, a row in the composer's
 * menu, and the window in which a place is chosen. The row opens the window through open, and the
 * window gets close to end itself.
 */
import { useMemo } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { locationWords } from '@/model/messages/live-location';
import type { AnyMessage } from '@/model/messages/message-records';
import { staticPlaceMessage } from '@/model/messages/place-text';
import type { ChatTool } from '@/screens/chat/tools/chat-tool';
import type { ToolMessage } from '@/screens/message/bubble/tool-message';
import { LocationMessage } from './cards/location-message';
import { StaticPlaceMessage } from './cards/static-place-message';
import { LocationComposer } from './share/location-composer';

/** Places on a map: one that was sent once, and where somebody is as long as they share it. */
export const usePlaces: ChatTool<'share'> = ({ chat, opened, open, close, replies, showNewest }) => {
  // Without a chat there is neither row nor window, yet messages with places are still drawn, just
  // without a way to stop sharing.
  const locations = chat?.locations;
  return {
    messageOf: useMemo(
      () =>
        ({ message }) =>
          placeMessage(message, locations),
      [locations],
    ),
    composerRows: locations && [{ title: t('Местоположение'), icon: 'place', run: () => open(usePlaces, 'share') }],
    window: opened && locations && (
      <LocationComposer chat={chat} locations={locations} replies={replies} showNewest={showNewest} onClose={close} />
    ),
  };
};

function placeMessage(message: AnyMessage, locations: OpenChat['locations']): ToolMessage | undefined {
  const { id, from, text, location } = message;
  if (location) {
    // Sharing can be stopped from one's own message alone; for others' messages onStop is
    // undefined.
    const stop = from === 'me' && locations ? () => locations.stopLocation(id) : undefined;
    return {
      filling: footer => (
        <LocationMessage location={location} onStop={stop} caption={locationWords(text)} footer={footer} />
      ),
    };
  }
  // Reached when the message has no live location. Undefined means that this tool has no filling
  // for the message.
  const place = staticPlaceMessage(message);
  return place ? { filling: footer => <StaticPlaceMessage {...place} footer={footer} /> } : undefined;
}
