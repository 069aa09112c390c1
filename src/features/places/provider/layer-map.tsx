/*
 * Shows a place on a framed web map when useMapOffer has an offer, and on the app's own map
 * otherwise. FramedMap loads the page out of sight while LocationMap covers for it, and uncovers
 * it once the page reports map-ready. State goes to the page through tell, which posts nothing
 * before greet has run; what the page says comes back through hear. An error or too long a start
 * calls the fail that came with the offer.
 */
import { useEffect, useRef, useState } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Place } from '@/model/messages/place-text';
import type { ServerClient } from '@/net/api/client/server-client';
import { WebFrame, type WebFrameHandle } from '@/platform/web-frame';
import { chooseWebLink } from '@/screens/message/links/open-web-link';
import { Chip } from '@/ui/kit/controls/chip';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { covered } from '@/ui/kit/windows/covered';
import { Pin } from '../map/glyphs';
import { LocationMap } from '../map/location-map';
import { locationDefaultTextStyle } from '../text-size';
import { map2gisAttributionLink, map2gisFrameEvent, map2gisState } from './map-2gis';
import { useMapOffer } from './use-map-offer';

/** So long a map may take until it is drawn. */
const LONGEST_START_MS = 38_000;

const ask = (server: ServerClient, signal: AbortSignal) => server.map2gisCapabilities(signal);

/** A place that moves, on the map of a maker where the server offers one, and else on the app's own. */
export function LocationLayerMap({ point }: { point: Place }) {
  const isVisible = useAppVisible();
  const [offer, fail] = useMapOffer(ask, true);
  // Out of sight both maps are unmounted, so a framed one starts from the beginning afterwards.
  // The return has to stay below the hooks.
  if (!isVisible) return null;
  if (!offer) return <LocationMap fullScreen point={point} />;
  // Another address or expiry changes the key, which builds the frame afresh: not ready, not drawn
  // and without traffic.
  return (
    <FramedMap key={`${offer.frameUrl} ${offer.expiresAt}`} address={offer.frameUrl} point={point} onFail={fail} />
  );
}

type FramedMapProps = { address: string; point: Place; onFail: () => void };

/** One try to show the maker's page. */
function FramedMap({ address, point, onFail }: FramedMapProps) {
  const frame = useRef<WebFrameHandle>(null);
  /** The page listens. */
  const isReady = useRef(false);
  const [isDrawn, setDrawn] = useState(false);
  const [traffic, setTraffic] = useState(false);
  const fail = useSteadyHandler(onFail);
  const tell = useSteadyHandler((recenter: boolean) => {
    // What is skipped here isn't lost, since greet sends point and traffic together as soon as the
    // page listens.
    if (isReady.current) frame.current?.post(map2gisState(point, traffic, recenter));
  });
  // Taken apart so that the effect below depends on the numbers: a new point object with the same
  // values posts nothing.
  const { latitude, longitude, accuracy } = point;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page hears of each change
  useEffect(() => tell(false), [tell, latitude, longitude, accuracy, traffic]);
  useEffect(() => {
    // Being drawn ends the wait: the effect runs again, its cleanup clears the timer, and no new
    // one is set.
    if (isDrawn) return;
    const timer = setTimeout(fail, LONGEST_START_MS);
    return () => clearTimeout(timer);
  }, [isDrawn, fail]);

  /** The page listens now. It shows the point in its middle only when it is told to. */
  const greet = useSteadyHandler((recenter: boolean) => {
    // Has to come before tell, which otherwise would post nothing.
    isReady.current = true;
    tell(recenter);
  });
  // Hears the page's own messages and also windows it wants to open, which onWindow rewrites as
  // open-link messages. Both thus pass through map2gisAttributionLink before a link is opened.
  const hear = useSteadyHandler((text: string) => {
    const link = map2gisAttributionLink(text);
    if (link) return chooseWebLink(link);
    const event = map2gisFrameEvent(text);
    // Other events prove that the page listens, so the state is sent again. Just ready asks for
    // the point in the middle; later ones leave the view where the user may have moved it.
    if (event === 'error') fail();
    // It may have missed what it was told when it had only just come.
    else if (event) greet(event === 'ready');
    if (event === 'map-ready') setDrawn(true);
  });
  // Until it is drawn the frame is transparent rather than absent, because it has to be mounted to
  // load. The chips work meanwhile: their choice is kept in traffic and sent with the next
  // greeting.
  return (
    <View style={styles.fill}>
      <View style={[StyleSheet.absoluteFill, !isDrawn && styles.hidden]} {...(!isDrawn && covered)}>
        <WebFrame
          ref={frame}
          title={t('Местоположение')}
          address={address}
          onLoad={() => greet(!isReady.current)}
          onMessage={hear}
          onWindow={url => hear(JSON.stringify({ v: 1, type: 'open-link', url }))}
          onFailure={fail}
        />
      </View>
      {!isDrawn && (
        <View style={StyleSheet.absoluteFill}>
          <LocationMap fullScreen point={point} />
          <View style={styles.loading}>
            <ActivityIndicator size="small" />
            <SectionText style={styles.word}>{t('Загрузка…')}</SectionText>
          </View>
        </View>
      )}
      <View style={styles.chips}>
        <Chip isChosen={!traffic} onPress={() => setTraffic(false)}>
          {t('План')}
        </Chip>
        <Chip isChosen={traffic} onPress={() => setTraffic(true)}>
          {t('Пробки')}
        </Chip>
      </View>
      {isDrawn && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Вернуться к точке')}
          onPress={() => tell(true)}
          style={styles.return}
        >
          <Pin size={26} />
        </Pressable>
      )}
    </View>
  );
}

/**
 * The loading note lets touches through, so the app's own map beneath it can be moved during the
 * wait.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  hidden: { opacity: 0 },
  chips: { position: 'absolute', top: uiSize(10), left: uiSize(10), flexDirection: 'row', gap: uiSize(6) },
  loading: {
    position: 'absolute',
    left: uiSize(10),
    bottom: uiSize(10),
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(6),
    padding: uiSize(8),
    borderRadius: uiSize(12),
    backgroundColor: '#ffffffdd',
    pointerEvents: 'none',
  },
  word: { ...locationDefaultTextStyle, color: '#172b3d' },
  return: {
    position: 'absolute',
    top: uiSize(10),
    right: uiSize(10),
    width: uiSize(48),
    height: uiSize(48),
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: uiSize(24),
    backgroundColor: '#ffffff',
    boxShadow: '0 1px 4px #10243a33',
  },
});
