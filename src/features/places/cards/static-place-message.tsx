/*
 * Lays out a place with a fixed point as a PlaceCard, the one point serving the small map, the
 * large map and the accuracy line; unlike LocationMessage it needs no timer, since nothing here
 * runs out.
 */
import type { ReactNode } from 'react';
import { t } from '@/core/i18n/language';
import type { StaticPlace } from '@/model/messages/place-text';
import { StaticPlaceMap } from '../provider/place-map';
import { Accuracy, PlaceCard } from './place-card';

type StaticPlaceMessageProps = StaticPlace & { footer: ReactNode };

/** A place that was sent once. */
export function StaticPlaceMessage({ point, caption, footer }: StaticPlaceMessageProps) {
  return (
    <PlaceCard
      point={point}
      label={t('Место на карте')}
      caption={caption}
      footer={footer}
      map={<StaticPlaceMap point={point} />}
    >
      <Accuracy metres={point.accuracy} />
    </PlaceCard>
  );
}
