/*
 * Shows a fixed place on the app's own map and, while the server's offer lasts, adds a panel that
 * opens the same place on a Yandex page. The offer comes through useMapOffer and brings the page's
 * address. The panel keeps the chosen look and the traffic switch, and both go into the link only
 * when the button is pressed.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Place } from '@/model/messages/place-text';
import type { ServerClient } from '@/net/api/client/server-client';
import type { MAP_YANDEX_MODES } from '@/net/api/records/map-capabilities';
import { chooseWebLink } from '@/screens/message/links/open-web-link';
import { Button } from '@/ui/kit/controls/button';
import { Chip } from '@/ui/kit/controls/chip';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { colors } from '@/ui/theme/themed-styles';
import { LocationMap } from '../map/location-map';
import { locationFontSize } from '../text-size';
import { useMapOffer } from './use-map-offer';

/**
 * Taken from the list in the server's records, so a mode renamed there fails the type check in
 * MODES.
 */
type Mode = (typeof MAP_YANDEX_MODES)[number];

const MODES: readonly [mode: Mode, title: string][] = [
  ['scheme', 'План'],
  ['satellite', 'Спутник'],
  ['hybrid', 'Гибрид'],
];

/**
 * Stands outside the component because the effect in useMapOffer depends on this function: a new
 * one on each render would abort the request and ask again.
 */
const ask = (server: ServerClient, signal: AbortSignal) => server.mapYandexCapabilities(signal);

/** A place that stays, on the app's own map. Where the server offers it, a page of a maker shows it, too. */
export function StaticPlaceMap({ point }: { point: Place }) {
  // When the second argument turns false the hook drops the offer, and when it turns true again it
  // asks the server anew. The map above stays in either case.
  const [offer] = useMapOffer(ask, useAppVisible());
  return (
    <View style={styles.fill}>
      <LocationMap fullScreen point={point} />
      {offer && <PageChoice page={offer.pageUrl} point={point} />}
    </View>
  );
}

/**
 * Lives no longer than the offer. Once that is dropped, this unmounts, and the next offer starts
 * from the plain scheme without traffic.
 */
function PageChoice({ page, point }: { page: string; point: Place }) {
  const [mode, setMode] = useState<Mode>('scheme');
  const [traffic, setTraffic] = useState(false);
  return (
    <View style={styles.panel}>
      <SectionText style={{ fontSize: locationFontSize(12), color: colors.muted }}>
        {t('Открыть в Яндекс Картах')}
      </SectionText>
      <View style={styles.chips}>
        {MODES.map(([each, title]) => (
          <Chip key={each} isChosen={each === mode} onPress={() => setMode(each)}>
            {t(title)}
          </Chip>
        ))}
        <Chip isChosen={traffic} onPress={() => setTraffic(!traffic)}>
          {t('Пробки')}
        </Chip>
      </View>
      <Button
        compact
        label={t('Открыть в Яндекс Картах')}
        onPress={() => chooseWebLink(mapYandexPageUrl(page, point, mode, traffic))}
      >
        {t('Яндекс Карты ↗')}
      </Button>
    </View>
  );
}

/** The place stands behind the #, which browsers tell nobody. */
function mapYandexPageUrl(page: string, point: Place, mode: Mode, traffic: boolean): string {
  const { latitude, longitude, accuracy } = point;
  const state = { v: 1, type: 'static-place', point: { latitude, longitude, accuracy }, mode, traffic };
  // JSON has quotes and braces, so it is percent-encoded: {"v":1 becomes %7B%22v%22%3A1.
  return `${page}#${encodeURIComponent(JSON.stringify(state))}`;
}

const styles = StyleSheet.create({
  fill: { flex: 1, minHeight: uiSize(180) },
  panel: { gap: uiSize(8), padding: uiSize(12) },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: uiSize(6) },
});
